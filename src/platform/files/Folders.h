#pragma once

#include <filesystem>
#include <string>

namespace Plotvane {

/// Where the application keeps its files. Handed to whoever needs a folder, so that a test gives one of its
/// own. What ships with the program is found by `AssetPath`.
struct Folders {
  /// Kept until the application is removed: saves, settings, downloaded stories.
  std::filesystem::path data;
  /// May be emptied by the system or the user at any time.
  std::filesystem::path cache;

  /// The folders of the signed-in user by the XDG conventions, made when missing and closed to other users.
  static Folders OfUser(const std::string& applicationName = "plotvane");
};

}  // namespace Plotvane
