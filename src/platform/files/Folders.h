#pragma once

#include <filesystem>
#include <string>

namespace Plotvane {

/// The folders in which the application stores files. They are passed to the objects that need them, so that
/// tests can use temporary ones. For files that ship with the program, see `AssetPath`.
struct Folders {
  /// For files that must not be lost: saves, settings, downloaded stories.
  std::filesystem::path data;
  /// For files that can be created again. The system or the user may delete them at any time.
  std::filesystem::path cache;

  /// Returns the current user's folders for an application, as defined by the XDG Base Directory
  /// Specification. Creates missing ones, without access for other users.
  static Folders ForApplication(const std::string& applicationName = "plotvane");
};

}  // namespace Plotvane
