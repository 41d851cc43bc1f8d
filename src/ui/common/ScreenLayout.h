#pragma once

#include <memory>
#include <string>

#include "platform/ui/Canvas.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Loads `layouts/NAME.xml` with the shared styles, its images and its texts in the player's language.
/// Returns null and sets `error` if the layout is missing or invalid.
std::shared_ptr<Ui::Element> LoadScreenLayout(Ui::Canvas& canvas, LocalizedText& texts,
                                              const std::string& name, std::string& error);

}  // namespace Plotvane
