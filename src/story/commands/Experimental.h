#pragma once

#include "story/Command.h"

namespace Plotvane::Commands::Experimental {

/// Sets the text box's horizontal offset until the next command of this type. A large offset moves the text
/// box out of a portrait window. Saves don't contain the offset: it is restored only if the story resumes in
/// the state that contains the command.
struct TextBoxLeftMargin : Command {
  float value = 0;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"value", &TextBoxLeftMargin::value});
};

}  // namespace Plotvane::Commands::Experimental
