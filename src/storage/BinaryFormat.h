#pragma once

#include <cstdint>

/// The numbers of the story files, which `BinarySerializer` reads and writes. All are little-endian; texts
/// are UTF-8 behind their length in groups of seven bits.
///
///   magic  version  compression  length and CRC-32 of the body  body
///
/// The body: record types (name, member names), texts that occur more than once, one tree of tagged values.
namespace Plotvane::BinaryFormat {

inline constexpr char Magic[] = {'T', 'B', 'S', 'D'};
inline constexpr std::uint8_t Version = 2;
inline constexpr std::size_t HeaderSize = 14;
/// Version 1 has neither compression nor length and sum.
inline constexpr std::size_t OldHeaderSize = 5;

inline constexpr std::size_t MaxTypes = 127;

/// What follows the tag. Tags below the number of types mean a record of that type: its members' values.
enum class Tag : std::uint8_t {
  Int = 248,
  Float = 249,
  String = 250,
  /// An index of one, two or four bytes, as the number of pooled texts demands.
  PooledString = 251,
  List = 252,
  Dictionary = 253,
  Null = 255,
};

}  // namespace Plotvane::BinaryFormat
