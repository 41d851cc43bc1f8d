#pragma once

#include <functional>
#include <optional>

#include "app/Stage.h"

/// Which of so many answers, or things to touch, is taken.
using AnswerChoice = std::function<std::size_t(std::size_t count)>;

inline std::size_t FirstAnswer(std::size_t /*count*/) {
  return 0;
}

/// A pixel at which a tap leads on, for programs that read by themselves: an answer when the story asks
/// something, an open place when it waits, else a thing in the scene that can be touched. None
/// while what is to be tapped has just appeared and takes no tap yet.
std::optional<Plotvane::Vec2> PlaceToTap(Plotvane::Stage& stage, const AnswerChoice& choose = FirstAnswer);
