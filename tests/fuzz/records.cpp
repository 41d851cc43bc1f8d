#include <cstdlib>

#include "records/Codec.h"
#include "records/Login.h"

using namespace Plotvane;

/// Whatever was read can be written, and reads the same again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string error;
  const auto read = Records::Decode<Records::LoginResponse>({data, size}, error);
  if (read && Records::Decode<Records::LoginResponse>(Records::Encode(*read), error) != read) std::abort();
  return 0;
}
