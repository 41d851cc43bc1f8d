#pragma once

#include <functional>
#include <optional>

#include "app/Stage.h"

/// Returns the index of the option or clickable object to tap, out of `count`.
using OptionSelector = std::function<std::size_t(std::size_t count)>;

inline std::size_t FirstOption(std::size_t /*count*/) {
  return 0;
}

/// Returns a pixel at which a tap continues the story, for programs that play by themselves: an option of a
/// dialog or choice, a free spot if the story waits for a tap, or else a clickable object. Without a value
/// during the input delay of a new element.
std::optional<Plotvane::Vec2> FindNextTap(Plotvane::Stage& stage, const OptionSelector& choose = FirstOption);
