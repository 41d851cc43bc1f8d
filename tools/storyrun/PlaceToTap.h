#pragma once

#include <optional>

#include "app/Stage.h"

/// A pixel at which a tap leads on, for programs that read by themselves: the first answer when the story
/// asks something, an open place when it waits, else the first thing in the scene that can be touched. None
/// while what is to be tapped has just appeared and takes no tap yet.
std::optional<Plotvane::Vec2> PlaceToTap(Plotvane::Stage& stage);
