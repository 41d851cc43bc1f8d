#pragma once

#include <memory>
#include <string>

#include "platform/ui/Canvas.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Loads the layout of a screen from `layouts/NAME.xml`, including its images and translated texts. Returns
/// null and sets `error` if the layout is missing or invalid.
std::shared_ptr<Ui::Element> LoadScreenLayout(Ui::Canvas& canvas, LocalizedText& texts,
                                              const std::string& name, std::string& error);

}  // namespace Plotvane
