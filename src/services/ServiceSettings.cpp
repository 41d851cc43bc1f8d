#include "services/ServiceSettings.h"

#include "base/JsonRecords.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {

ServiceSettings ServiceSettings::Load(const std::filesystem::path& file) {
  const auto settings = ReadJson<ServiceSettings>(AsText(Files::Read(file).value_or(Bytes())));
  if (!settings) Log::Warning("External services are disabled: unable to read " + file.string());
  return settings.value_or(ServiceSettings());
}

}  // namespace Plotvane
