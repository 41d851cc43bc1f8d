#include "base/Log.h"
#include "resources/ZipResourceProvider.h"

using namespace Plotvane;

/// Opens corrupt ZIP archives and reads some of the files that they list.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Don't log errors in the archive: that would slow down the test.
  static const Log::Sink previousSink = Log::SetSink([](Log::Level, std::string_view) {});
  ZipResourceProvider archive(Bytes(data, data + size));
  const auto names = archive.List("");
  if (!names) return 0;
  for (std::size_t i = 0; i < std::min<std::size_t>(names->size(), 20); ++i)
    archive.LoadText((*names)[i], [](const std::optional<std::string>&) {});
  return 0;
}
