#pragma once

#include <cstddef>
#include <cstdint>

/// The format of story files, saves and settings, which `BinarySerializer` reads and writes.
///
/// A file is a header and a body, which may be compressed:
///
///   magic number  version  compression  length and CRC-32 of the uncompressed body  body
///
/// The body has three parts:
///
/// 1. The record types that occur in the file: their names and the names of their members.
/// 2. The string pool: all strings that occur more than once.
/// 3. One value, usually a record that contains others. A tag before each value identifies its type.
///
/// Numbers are little-endian. A string is its length as LEB128 (7 bits per byte) and its UTF-8 text.
namespace Plotvane::BinaryFormat {

inline constexpr char Magic[] = {'T', 'B', 'S', 'D'};
inline constexpr std::size_t VersionOffset = 4, CompressionOffset = 5;
inline constexpr std::size_t HeaderSize = 14;
/// The minimum size of a file in bytes, in all versions of the format.
inline constexpr std::size_t MinFileSize = 8;

inline constexpr std::uint8_t Version = 2;
/// Files of version 1 are never compressed. Their header ends after the version.
inline constexpr std::size_t Version1HeaderSize = 5;

inline constexpr std::size_t MaxTypes = 127;

/// The byte before a value. If it is less than all of these tags, it is the index of a record type, and the
/// record's members follow.
enum class Tag : std::uint8_t {
  Int = 248,
  Float = 249,
  String = 250,
  /// An index into the string pool follows.
  PooledString = 251,
  List = 252,
  Dictionary = 253,
  Null = 255,
};

/// Returns the size in bytes of an index into a string pool with this many strings.
constexpr int PoolIndexSize(std::size_t poolSize) {
  if (poolSize <= 0xFF) return 1;
  if (poolSize <= 0xFFFF) return 2;
  return 4;
}

}  // namespace Plotvane::BinaryFormat
