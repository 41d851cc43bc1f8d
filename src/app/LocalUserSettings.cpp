#include "app/LocalUserSettings.h"

#include <utility>

#include "base/Log.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

const RecordTypes& Types() {
  static const RecordTypes types = [] {
    RecordTypes made;
    made.Add<LocalUserSettings>("Plotvane.Player.Storlume.LocalUserSettings");
    return made;
  }();
  return types;
}

}  // namespace

LocalUserSettings LocalUserSettings::Read(const LocalFileStore& files, const std::string& path) {
  LocalUserSettings settings;
  // The record had other names in the past.
  const auto rename = [](std::string_view) { return Types().Find(typeid(LocalUserSettings)); };
  if (const auto bytes = files.Read(path)) {
    settings = BinarySerializer(Types())
                   .Deserialize<LocalUserSettings>(*bytes, {.typeFactory = rename})
                   .value_or(LocalUserSettings());
  }
  settings.files = &files;
  settings.path = path;
  return settings;
}

void LocalUserSettings::Write() const {
  if (!files) return;
  files->WriteAsync(
      path,
      BinarySerializer(Types()).Serialize(*this, {.compression = BinarySerializer::Compression::Deflate}),
      [] { Log::Warning("The settings can't be kept"); });
}

}  // namespace Plotvane
