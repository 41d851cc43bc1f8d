#pragma once

#include "platform/files/Folders.h"
#include "services/OutsideServices.h"

namespace Plotvane {

/// What a computer offers: notifications and links of the desktop, and notes of crashes in the data folder.
/// The rest is silent.
OutsideServices DesktopServices(const Folders& folders);

}  // namespace Plotvane
