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

  FileBuilder& AddByte(int value) {
    body.push_back(static_cast<std::uint8_t>(value));
    return *this;
  }
  /// Adds a number without a type tag.
  FileBuilder& AddRawUint32(std::uint32_t value) {
    for (int i = 0; i < 4; ++i) AddByte(static_cast<int>(value >> 8 * i & 0xFF));
    return *this;
  }
  /// Adds a text without a type tag. It must be shorter than 128 bytes.
  FileBuilder& AddRawText(std::string_view text) {
    AddByte(static_cast<int>(text.size()));
    for (char c : text) AddByte(c);
    return *this;
  }
  FileBuilder& AddRecordType(std::string_view name, std::initializer_list<std::string_view> members) {
    AddRawText(name).AddByte(static_cast<int>(members.size()));
    for (std::string_view member : members) AddRawText(member);
    return *this;
  }

  // Functions that add a value with its type tag. After `BeginList` and `BeginMap`, add the elements.

  FileBuilder& AddInt(int value) { return AddByte(248).AddRawUint32(static_cast<std::uint32_t>(value)); }
  FileBuilder& AddFloat(float value) {
    return AddByte(249).AddRawUint32(std::bit_cast<std::uint32_t>(value));
  }
  FileBuilder& AddText(std::string_view text) { return AddByte(250).AddRawText(text); }
  FileBuilder& BeginList(std::uint32_t elementCount) { return AddByte(252).AddRawUint32(elementCount); }
  FileBuilder& BeginMap(std::uint32_t entryCount) { return AddByte(253).AddRawUint32(entryCount); }
  FileBuilder& AddNullValue() { return AddByte(255); }

  /// Returns the complete file. `compression`: 0 for none, 1 for zlib, 2 for raw deflate data. The length and
  /// the checksum in the header are wrong, but readers ignore them.
  Bytes Build(int compression = 0) const {
    Bytes file = {'T', 'B', 'S', 'D', 2, static_cast<std::uint8_t>(compression), 1, 2, 3, 4, 5, 6, 7, 8};
    const DeflateFormat format = compression == 1 ? DeflateFormat::Zlib : DeflateFormat::Raw;
    const Bytes content = compression ? Deflate(body, format) : body;
    file.insert(file.end(), content.begin(), content.end());
    return file;
  }
  Bytes BuildInVersion1Format() const {
    Bytes file = {'T', 'B', 'S', 'D', 1};
    file.insert(file.end(), body.begin(), body.end());
    return file;
  }
};

}  // namespace Plotvane
