#pragma once

#include "services/ExternalServices.h"

namespace Plotvane {

/// Hands links to the desktop's browser. They come from a server and from stories: no file and no other
/// program is opened.
class DesktopLinks : public Links {
 public:
  bool Open(const std::string& link) override;
};

}  // namespace Plotvane
