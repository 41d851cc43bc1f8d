#include <cstdlib>

#include "media/TextureLoader.h"

using namespace Plotvane;

/// Whatever was decoded is a whole picture.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto image = TextureLoader::Decode({data, size});
  if (image && !IsComplete(*image)) std::abort();
  return 0;
}
