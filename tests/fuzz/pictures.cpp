#include <cstdlib>

#include "media/TextureLoader.h"

using namespace Plotvane;

/// Checks that decoded images have all their pixels.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto image = TextureLoader::Decode({data, size});
  if (image && !IsComplete(*image)) std::abort();
  return 0;
}
