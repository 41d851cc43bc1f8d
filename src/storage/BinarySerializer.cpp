#include "storage/BinarySerializer.h"

#include "storage/BinaryFormat.h"
#include "storage/BinaryInput.h"

namespace Plotvane {
namespace {

Bytes Decompress(ByteView data, DeflateFormat format, std::size_t memoryLimit) {
  std::optional<Bytes> decompressed = Inflate(data, format, memoryLimit);
  if (!decompressed) throw CorruptDataError("unable to decompress data");
  return std::move(*decompressed);
}

}  // namespace

bool BinarySerializer::HasMagic(ByteView file) {
  return file.size() >= BinaryFormat::MinFileSize &&
         AsText(file).starts_with(std::string_view(BinaryFormat::Magic, sizeof BinaryFormat::Magic));
}

/// Returns the content of a story file, save or settings file, without the header. Compressed content is
/// decompressed into `decompressionBuffer`, which must outlive the result. Throws CorruptDataError if the
/// file is corrupt or has an unknown format.
ByteView BinarySerializer::ReadBody(ByteView file, Bytes& decompressionBuffer, std::size_t memoryLimit) {
  // `HasMagic` also checks that the file has at least the header of version 1.
  if (!HasMagic(file)) throw CorruptDataError("unsupported format");
  const int version = file[BinaryFormat::VersionOffset];
  if (version == 1) return file.subspan(BinaryFormat::Version1HeaderSize);
  if (version != BinaryFormat::Version)
    throw CorruptDataError("unsupported version " + std::to_string(version));
  if (file.size() < BinaryFormat::HeaderSize) throw CorruptDataError("unexpected end of data");

  const ByteView body = file.subspan(BinaryFormat::HeaderSize);
  const std::uint8_t compression = file[BinaryFormat::CompressionOffset];
  switch (static_cast<Compression>(compression)) {
    case Compression::None:
      return body;
    case Compression::Zlib:
      decompressionBuffer = Decompress(body, DeflateFormat::Zlib, memoryLimit);
      return decompressionBuffer;
    case Compression::Deflate:
      decompressionBuffer = Decompress(body, DeflateFormat::Raw, memoryLimit);
      return decompressionBuffer;
  }
  throw CorruptDataError("unsupported compression " + std::to_string(compression));
}

}  // namespace Plotvane
