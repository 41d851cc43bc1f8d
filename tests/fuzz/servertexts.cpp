#include <cstdlib>

#include "app/AssetManifest.h"
#include "app/SaveDataJson.h"
#include "resources/ResourceProvider.h"
#include "services/DeepLink.h"

using namespace Plotvane;

/// Texts that come from outside: a story's table of contents, saves and links.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string text(AsText({data, size}));
  if (const auto manifest = AssetManifest::Parse(ResourceProvider::DecodeText({data, size})))
    manifest->Assets();
  if (const auto save = SaveDataJson::Read(text)) {
    const auto again = SaveDataJson::Read(SaveDataJson::Write(*save));
    if (!again || again->variables != save->variables) std::abort();
  }
  SaveData save;
  SaveDataJson::ReadLegacyVariables(text, save);
  DeepLink::Read(text);
  return 0;
}
