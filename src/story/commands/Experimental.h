#pragma once

#include "story/Command.h"

namespace Plotvane::Commands::Experimental {

struct TextBoxLeftMargin : Command {
  float value = 0;

  using Base = Command;
  static constexpr auto Fields() { return Members(Field{"value", &TextBoxLeftMargin::value}); }
};

}  // namespace Plotvane::Commands::Experimental
