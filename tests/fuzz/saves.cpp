#include <cstdlib>

#include "platform/files/LocalFileStore.h"
#include "services/ServiceRecords.h"
#include "storage/BinarySerializer.h"
#include "story/AppData.h"
#include "story/SaveData.h"
#include "story/StoryRecords.h"

using namespace Plotvane;

/// Reads corrupt files of the application, with and without the container that `LocalFileStore` adds.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const RecordTypes types = [] {
    RecordTypes all;
    RegisterStoryRecordTypes(all);
    RegisterServiceRecordTypes(all);
    return all;
  }();
  const BinarySerializer serializer(types);
  const auto readAsAllTypes = [&](ByteView file) {
    const BinarySerializer::ReadOptions options{.memoryLimit = 50'000'000};
    serializer.Deserialize<SaveData>(file, options);
    serializer.Deserialize<Data::LocalSaveData>(file, options);
    serializer.Deserialize<Data::UG>(file, options);
    serializer.Deserialize<Data::DramaData>(file, options);
    serializer.Deserialize<Data::I18NData>(file, options);
    serializer.Deserialize<std::map<std::string, std::string>>(file, options);
  };
  readAsAllTypes({data, size});
  if (const auto content = LocalFileStore::Unpack({data, size})) readAsAllTypes(*content);

  const auto unpacked = LocalFileStore::Unpack(LocalFileStore::Pack({data, size}));
  if (!unpacked || !std::equal(unpacked->begin(), unpacked->end(), data, data + size)) std::abort();
  return 0;
}
