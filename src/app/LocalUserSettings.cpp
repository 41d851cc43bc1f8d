#include "app/LocalUserSettings.h"

#include <utility>

#include "base/Log.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

const RecordTypes& Types() {
  static const RecordTypes types = [] {
    RecordTypes result;
    result.Add<LocalUserSettings>("Plotvane.Player.Storlume.LocalUserSettings");
    return result;
  }();
  return types;
}

/// Returns nothing if the file is missing or corrupt.
std::optional<LocalUserSettings> ReadStoredSettings(const LocalFileStore& files, const std::string& path) {
  const auto file = files.Read(path);
  if (!file) return std::nullopt;
  // Files of earlier versions contain a different type name, so ignore the name.
  const auto findSettingsType = [](std::string_view) { return Types().Find(typeid(LocalUserSettings)); };
  return BinarySerializer(Types()).Deserialize<LocalUserSettings>(*file, {.typeFactory = findSettingsType});
}

}  // namespace

// Reads the player's settings. Returns the default settings if the file is missing or corrupt.
LocalUserSettings LocalUserSettings::Read(const LocalFileStore& files, const std::string& path) {
  LocalUserSettings settings = ReadStoredSettings(files, path).value_or(LocalUserSettings());
  settings.files = &files;
  settings.path = path;
  return settings;
}

void LocalUserSettings::Write() const {
  if (!files) return;
  files->WriteAsync(
      path,
      BinarySerializer(Types()).Serialize(*this, {.compression = BinarySerializer::Compression::Deflate}),
      [] { Log::Warning("Unable to store the settings"); });
}

}  // namespace Plotvane
