#pragma once

#include <memory>
#include <string>

#include "platform/text/Font.h"

namespace Plotvane {

/// The font of all screens, of the files named in `assets/fonts/fonts.txt`. Null and a
/// message for the player when there is none.
std::shared_ptr<const Font> LoadDefaultFont(std::string& error);

}  // namespace Plotvane
