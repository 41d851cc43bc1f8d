#pragma once

#include "app/Stage.h"

/// A pixel at which a tap leads on, for programs that read by themselves: the first answer when the story
/// asks something, an open place when it waits, else the first thing in the scene that can be touched.
Plotvane::Vec2 PlaceToTap(Plotvane::Stage& stage);
