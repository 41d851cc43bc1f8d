#pragma once

#include <memory>
#include <string>

#include "platform/ui/Canvas.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Reads one of the program's own screens, `layouts/NAME.xml`, with the shared styles, the pictures that it
/// names and its texts in the reader's language. Null and a message when something is wrong with it.
std::shared_ptr<Ui::Element> ReadScreen(Ui::Canvas& canvas, LocalizedText& texts, const std::string& name,
                                        std::string& error);

}  // namespace Plotvane
