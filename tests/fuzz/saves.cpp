#include <cstdlib>

#include "platform/files/LocalFileStore.h"
#include "services/ServiceRecords.h"
#include "storage/BinarySerializer.h"
#include "story/AppData.h"
#include "story/SaveData.h"
#include "story/StoryRecords.h"

using namespace Plotvane;

/// The application's own files, bare and in their container.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const RecordTypes types = [] {
    RecordTypes all;
    RegisterStoryRecords(all);
    RegisterServiceRecords(all);
    return all;
  }();
  const BinarySerializer serializer(types);
  const auto read = [&](ByteView file) {
    const BinarySerializer::ReadOptions options{.memoryLimit = 50'000'000};
    serializer.Deserialize<SaveData>(file, options);
    serializer.Deserialize<Data::LocalSaveData>(file, options);
    serializer.Deserialize<Data::UG>(file, options);
    serializer.Deserialize<Data::DramaData>(file, options);
    serializer.Deserialize<Data::I18NData>(file, options);
    serializer.Deserialize<std::map<std::string, std::string>>(file, options);
  };
  read({data, size});
  if (const auto inside = LocalFileStore::Unpack({data, size})) read(*inside);

  // What was stored comes back, whatever it is.
  const auto again = LocalFileStore::Unpack(LocalFileStore::Pack({data, size}));
  if (!again || !std::equal(again->begin(), again->end(), data, data + size)) std::abort();
  return 0;
}
