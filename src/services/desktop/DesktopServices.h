#pragma once

#include "platform/files/Folders.h"
#include "services/OutsideServices.h"

namespace Plotvane {

/// What a computer offers: notifications and links of the desktop, and notes of crashes in the data folder.
/// The rest is silent.
OutsideServices DesktopServices(const Folders& folders);

/// Before the window opens: its library would wait for good for a desktop that takes the call and says
/// nothing. It finds none then.
void AvoidSilentDesktop();

}  // namespace Plotvane
