#pragma once

#include <memory>
#include <string>

#include "platform/text/Font.h"

namespace Plotvane {

/// Loads the application's font from the files listed in `assets/fonts/fonts.txt`. Returns null if none of
/// them can be used, and sets `error` to a message for the player.
std::shared_ptr<const Font> LoadDefaultFont(std::string& error);

}  // namespace Plotvane
