#include "storage/BinarySerializer.h"

#include "storage/BinaryFormat.h"

namespace Plotvane {

bool BinarySerializer::HasMagic(ByteView file) {
  return file.size() >= 8 &&
         AsText(file).starts_with(std::string_view(BinaryFormat::Magic, sizeof BinaryFormat::Magic));
}

std::optional<ByteView> BinarySerializer::CreateReadStream(ByteView file, Bytes& inflated,
                                                           const ReadOptions& options) {
  const auto fail = [&](const std::string& message) {
    if (options.onError) options.onError(message);
    return std::nullopt;
  };
  if (!HasMagic(file)) return fail("unsupported format");
  const int version = file[4];
  if (version == 1) return file.subspan(BinaryFormat::OldHeaderSize);
  if (version != BinaryFormat::Version) return fail("unsupported version " + std::to_string(version));
  if (file.size() < BinaryFormat::HeaderSize) return fail("data ends early");

  const ByteView payload = file.subspan(BinaryFormat::HeaderSize);
  const auto compression = static_cast<Compression>(file[5]);
  if (compression == Compression::None) return payload;
  if (compression > Compression::Deflate) return fail("unsupported compression " + std::to_string(file[5]));
  const DeflateFormat form = compression == Compression::Zlib ? DeflateFormat::Zlib : DeflateFormat::Raw;
  std::optional<Bytes> unpacked = Inflate(payload, form, options.memoryLimit);
  if (!unpacked) return fail("unable to decompress data");
  inflated = std::move(*unpacked);
  return inflated;
}

}  // namespace Plotvane
