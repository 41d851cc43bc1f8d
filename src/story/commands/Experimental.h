#pragma once

#include "story/Command.h"

namespace Plotvane::Commands::Experimental {

/// Moves the text box to the right, out of an upright window if far, until it is moved again. Whoever begins
/// anew behind it finds the box in its usual place.
struct TextBoxLeftMargin : Command {
  float value = 0;

  using Base = Command;
  static constexpr auto Fields() { return Members(Field{"value", &TextBoxLeftMargin::value}); }
};

}  // namespace Plotvane::Commands::Experimental
