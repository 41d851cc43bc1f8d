#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/Codecs.h"
#include "storage/RecordTypes.h"

namespace Plotvane {

/// Reads and writes story files, saves and settings. A file contains the names of its record types and of
/// their members, so that it stays readable after records have gained or lost members.
class BinarySerializer {
 public:
  enum class Compression : std::uint8_t { None, Zlib, Deflate };

  struct WriteOptions {
    Compression compression = Compression::Zlib;
    /// Stores enumerations by name instead of by number.
    bool enumsAsStrings = false;
  };

  struct ReadOptions {
    /// Chooses a type for records whose stored name isn't registered. If it returns null, these records are
    /// skipped without a message.
    std::function<const RecordType*(std::string_view storedName)> typeFactory;
    /// Called for each error, even if the rest of the file can be read.
    std::function<void(const std::string& message)> onError;
    /// The maximum size of the decoded data in bytes. Without a limit, a small malicious file could exhaust
    /// memory.
    std::size_t memoryLimit = std::size_t{512} << 20;
  };

  explicit BinarySerializer(const RecordTypes& types) : types(types) {}

  /// Returns no value if the data has records of an unregistered type or of more than 127 types.
  template <class T>
  std::optional<Bytes> Serialize(const T& root, const WriteOptions& options) const {
    return Write(ValueTypeOf<T>(), &root, options);
  }
  template <class T>
  std::optional<Bytes> Serialize(const T& root) const {
    return Serialize(root, {});
  }

  /// Returns no value if the file is corrupt or doesn't contain a T. Members whose type in the file doesn't
  /// match keep their default.
  template <class T>
  std::optional<T> Deserialize(ByteView file, const ReadOptions& options) const {
    std::optional<T> root(std::in_place);
    if (!Read(file, ValueTypeOf<T>(), &*root, options)) root.reset();
    return root;
  }
  template <class T>
  std::optional<T> Deserialize(ByteView file) const {
    return Deserialize<T>(file, {});
  }

  template <class T>
  bool HaveSameSerializedForm(const T& a, const T& b) const {
    const WriteOptions uncompressed{.compression = Compression::None};
    return Serialize(a, uncompressed) == Serialize(b, uncompressed);
  }

  /// Whether the data starts with the magic number of this format.
  static bool HasMagic(ByteView file);

 private:
  std::optional<Bytes> Write(const ValueType& type, const void* root, const WriteOptions& options) const;
  bool Read(ByteView file, const ValueType& type, void* root, const ReadOptions& options) const;
  static ByteView ReadBody(ByteView file, Bytes& decompressionBuffer, std::size_t memoryLimit);

  const RecordTypes& types;
};

}  // namespace Plotvane
