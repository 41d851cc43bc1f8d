#include "storage/BinarySerializer.h"

#include "storage/BinaryFormat.h"

namespace Plotvane {

bool BinarySerializer::HasMagic(ByteView file) {
  return file.size() >= BinaryFormat::MinFileSize &&
         AsText(file).starts_with(std::string_view(BinaryFormat::Magic, sizeof BinaryFormat::Magic));
}

/// Checks the header of a file and returns its body. A compressed body is decompressed into `decompressed`,
/// which must outlive the result.
std::optional<ByteView> BinarySerializer::ReadBody(ByteView file, Bytes& decompressed,
                                                   const ReadOptions& options) {
  const auto fail = [&](const std::string& message) {
    if (options.onError) options.onError(message);
    return std::nullopt;
  };
  if (!HasMagic(file)) return fail("unsupported format");
  const int version = file[BinaryFormat::VersionOffset];
  if (version == 1) return file.subspan(BinaryFormat::Version1HeaderSize);
  if (version != BinaryFormat::Version) return fail("unsupported version " + std::to_string(version));
  if (file.size() < BinaryFormat::HeaderSize) return fail("data ends early");

  const ByteView body = file.subspan(BinaryFormat::HeaderSize);
  const std::uint8_t compressionCode = file[BinaryFormat::CompressionOffset];
  const auto compression = static_cast<Compression>(compressionCode);
  if (compression == Compression::None) return body;
  if (compression > Compression::Deflate)
    return fail("unsupported compression " + std::to_string(compressionCode));
  const DeflateFormat format = compression == Compression::Zlib ? DeflateFormat::Zlib : DeflateFormat::Raw;
  std::optional<Bytes> inflated = Inflate(body, format, options.memoryLimit);
  if (!inflated) return fail("unable to decompress data");
  decompressed = std::move(*inflated);
  return decompressed;
}

}  // namespace Plotvane
