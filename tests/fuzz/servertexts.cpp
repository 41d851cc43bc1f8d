#include <cstdlib>

#include "app/AssetManifest.h"
#include "app/SaveDataJson.h"
#include "resources/ResourceProvider.h"
#include "services/DeepLink.h"

using namespace Plotvane;

/// Parses texts that come from the server or from links: manifests, saves and deep links.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string text(AsText({data, size}));
  if (const auto manifest = AssetManifest::Parse(ResourceProvider::DecodeText({data, size})))
    manifest->Assets();
  if (const auto save = SaveDataJson::Read(text)) {
    const auto reread = SaveDataJson::Read(SaveDataJson::Write(*save));
    if (!reread || reread->variables != save->variables) std::abort();
  }
  SaveData legacySave;
  SaveDataJson::ReadLegacyVariables(text, legacySave);
  DeepLink::Parse(text);
  return 0;
}
