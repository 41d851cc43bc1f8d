#pragma once

#include "story/Command.h"

namespace Plotvane::Commands::Experimental {

/// Sets the text box's horizontal offset until the next command of this type. A large offset moves the text
/// box out of a portrait window. If the story resumes after this command, the text box is at its default
/// position.
struct TextBoxLeftMargin : Command {
  float value = 0;

  using Base = Command;
  static constexpr auto Fields() { return Members(Field{"value", &TextBoxLeftMargin::value}); }
};

}  // namespace Plotvane::Commands::Experimental
