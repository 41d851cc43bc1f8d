#pragma once

#include "services/OutsideServices.h"

namespace Plotvane {

/// Hands links to the browser or the mail program of the desktop. Links come from a server and from stories:
/// no other program and no file is opened.
class DesktopLinks : public Links {
 public:
  bool Open(const std::string& link) override;
};

}  // namespace Plotvane
