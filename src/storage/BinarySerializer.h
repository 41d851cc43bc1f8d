#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/Codecs.h"
#include "storage/RecordTypes.h"

namespace Plotvane {

/// Reads and writes the files of stories, saves and settings: a tree of records, lists, maps and plain values
/// that carries the names of its record types and of their members. So records may gain and lose members over
/// time.
class BinarySerializer {
 public:
  enum class Compression : std::uint8_t { None, Zlib, Deflate };

  struct WriteOptions {
    Compression compression = Compression::Zlib;
    /// Stores enumerations by name, not by number.
    bool enumsAsStrings = false;
  };

  struct ReadOptions {
    /// The type to read a record as whose stored name is not registered; none to drop it without a message.
    std::function<const RecordType*(std::string_view storedName)> typeFactory;
    std::function<void(const std::string& message)> onError;
    /// In bytes. A small hostile file could unpack to any size; this is far above any story.
    std::size_t memoryLimit = std::size_t{512} << 20;
  };

  explicit BinarySerializer(const RecordTypes& types) : types(types) {}

  /// None when the tree can't be stored: more than 127 kinds of records, or one that is not registered.
  template <class T>
  std::optional<Bytes> Serialize(const T& root, const WriteOptions& options) const {
    return Write(ValueTypeOf<T>(), &root, options);
  }
  template <class T>
  std::optional<Bytes> Serialize(const T& root) const {
    return Serialize(root, {});
  }

  /// None when the file is damaged or holds something else. What doesn't fit a member leaves it at its
  /// default; all such trouble goes to `onError`.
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

  /// Whether all that files would hold of the two is equal.
  template <class T>
  bool Equal(const T& a, const T& b) const {
    const WriteOptions plain{.compression = Compression::None};
    return Serialize(a, plain) == Serialize(b, plain);
  }

  /// Whether the bytes begin like a file of this kind.
  static bool HasMagic(ByteView file);

 private:
  std::optional<Bytes> Write(const ValueType& type, const void* root, const WriteOptions& options) const;
  bool Read(ByteView file, const ValueType& type, void* root, const ReadOptions& options) const;
  /// The body, unpacked into `inflated` where it is compressed; none after a message.
  static std::optional<ByteView> CreateReadStream(ByteView file, Bytes& inflated, const ReadOptions& options);

  const RecordTypes& types;
};

}  // namespace Plotvane
