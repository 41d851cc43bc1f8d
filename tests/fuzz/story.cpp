#include <cstdlib>

#include "storage/BinarySerializer.h"
#include "story/Chapter.h"
#include "story/Scene2DData.h"
#include "story/StoryRecords.h"

using namespace Plotvane;

namespace {

template <class T>
void CheckRoundTrip(const BinarySerializer& serializer, ByteView file) {
  const auto record = serializer.Deserialize<T>(file, {.memoryLimit = 50'000'000});
  if (!record) return;
  const auto bytes = serializer.Serialize(*record, {.compression = BinarySerializer::Compression::None});
  if (!bytes) std::abort();
  const auto reread = serializer.Deserialize<T>(*bytes);
  if (!reread || !serializer.HaveSameSerializedForm(*record, *reread)) std::abort();
}

}  // namespace

/// Checks that every chapter and scene layout that can be read stays the same when it is written and read
/// again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const RecordTypes types = [] {
    RecordTypes all;
    RegisterStoryRecordTypes(all);
    return all;
  }();
  const BinarySerializer serializer(types);
  CheckRoundTrip<Chapter>(serializer, {data, size});
  CheckRoundTrip<Drama::Scene2DData>(serializer, {data, size});
  serializer.Deserialize<AnyValue>({data, size}, {.memoryLimit = 50'000'000});
  return 0;
}
