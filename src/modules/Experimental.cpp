/*
 * Passes the value of a margin command on to a callback that another object sets.
 */
#include "modules/Experimental.h"

#include "story/commands/Experimental.h"

namespace Plotvane {

Experimental::Experimental() {
  using Commands::Experimental::TextBoxLeftMargin;
  effects.RegisterEffect<TextBoxLeftMargin>(CommandEffects::RunPolicy::Always,
                                            [this](const TextBoxLeftMargin& margin) {
                                              // Calling an empty `std::function` throws, so
                                              // without a callback the command does nothing.
                                              if (moveTextBox) moveTextBox(margin.value);
                                            });
}

}  // namespace Plotvane
