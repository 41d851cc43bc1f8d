#pragma once

#include <bit>
#include <initializer_list>
#include <string_view>

#include "base/Codecs.h"

namespace Plotvane {

/// Builds a file in the format of `BinarySerializer` from single values, for files that the serializer itself
/// can't write.
struct FileBuilder {
  Bytes body;

  FileBuilder& Byte(int value) {
    body.push_back(static_cast<std::uint8_t>(value));
    return *this;
  }
  /// Adds a number without a type tag.
  FileBuilder& RawUint32(std::uint32_t value) {
    for (int i = 0; i < 4; ++i) Byte(static_cast<int>(value >> 8 * i & 0xFF));
    return *this;
  }
  /// Adds a text without a type tag. It must be shorter than 128 bytes.
  FileBuilder& RawText(std::string_view text) {
    Byte(static_cast<int>(text.size()));
    for (char c : text) Byte(c);
    return *this;
  }
  FileBuilder& RecordType(std::string_view name, std::initializer_list<std::string_view> members) {
    RawText(name).Byte(static_cast<int>(members.size()));
    for (std::string_view member : members) RawText(member);
    return *this;
  }

  // Functions that add a value with its type tag. After `BeginList` and `BeginMap`, add the elements.

  FileBuilder& Int(int value) { return Byte(248).RawUint32(static_cast<std::uint32_t>(value)); }
  FileBuilder& Float(float value) { return Byte(249).RawUint32(std::bit_cast<std::uint32_t>(value)); }
  FileBuilder& Text(std::string_view text) { return Byte(250).RawText(text); }
  FileBuilder& BeginList(std::uint32_t elementCount) { return Byte(252).RawUint32(elementCount); }
  FileBuilder& BeginMap(std::uint32_t entryCount) { return Byte(253).RawUint32(entryCount); }
  FileBuilder& Null() { return Byte(255); }

  enum class Compression : std::uint8_t { None = 0, Zlib = 1, RawDeflate = 2 };

  /// Returns the complete file. The length and the checksum in its header are wrong, but readers ignore them.
  Bytes Build(Compression compression = Compression::None) const {
    Bytes file = {'T', 'B', 'S', 'D', 2, static_cast<std::uint8_t>(compression), 1, 2, 3, 4, 5, 6, 7, 8};
    const DeflateFormat format = compression == Compression::Zlib ? DeflateFormat::Zlib : DeflateFormat::Raw;
    const Bytes content = compression == Compression::None ? body : Deflate(body, format);
    file.insert(file.end(), content.begin(), content.end());
    return file;
  }
  /// Returns the file in version 1 of the format.
  Bytes BuildVersion1() const {
    Bytes file = {'T', 'B', 'S', 'D', 1};
    file.insert(file.end(), body.begin(), body.end());
    return file;
  }
};

}  // namespace Plotvane
