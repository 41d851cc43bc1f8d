#include <cstdlib>

#include "storage/BinarySerializer.h"
#include "story/Chapter.h"
#include "story/Scene2DData.h"
#include "story/StoryRecords.h"

using namespace Plotvane;

namespace {

/// Whatever was read can be written, and reads the same again.
template <class T>
void ReadTwice(const BinarySerializer& serializer, ByteView file) {
  const auto read = serializer.Deserialize<T>(file, {.memoryLimit = 50'000'000});
  if (!read) return;
  const auto written = serializer.Serialize(*read, {.compression = BinarySerializer::Compression::None});
  if (!written) std::abort();
  const auto again = serializer.Deserialize<T>(*written);
  if (!again || !serializer.Equal(*read, *again)) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const RecordTypes types = [] {
    RecordTypes all;
    RegisterStoryRecords(all);
    return all;
  }();
  const BinarySerializer serializer(types);
  ReadTwice<Chapter>(serializer, {data, size});
  ReadTwice<Drama::Scene2DData>(serializer, {data, size});
  serializer.Deserialize<AnyValue>({data, size}, {.memoryLimit = 50'000'000});
  return 0;
}
