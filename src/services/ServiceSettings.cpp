#include "services/ServiceSettings.h"

#include "base/JsonRecords.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {

ServiceSettings ServiceSettings::Load(const std::filesystem::path& file) {
  const auto settings = ReadJson<ServiceSettings>(AsText(Files::Read(file).value_or(Bytes())));
  if (!settings) Log::Warning("No services around the game: " + file.string() + " can't be read");
  return settings.value_or(ServiceSettings());
}

}  // namespace Plotvane
