#pragma once

#include "services/ExternalServices.h"

namespace Plotvane {

/// Opens links in the desktop's browser. Only accepts http and https URLs: links come from the server and
/// from stories, and must not open files or start other programs.
class DesktopLinks : public Links {
 public:
  bool Open(const std::string& link) override;
};

}  // namespace Plotvane
