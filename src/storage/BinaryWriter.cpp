#include <bit>
#include <cstring>
#include <limits>
#include <stdexcept>

#include "base/Log.h"
#include "storage/BinaryFormat.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

using BinaryFormat::Tag;
using Kind = ValueType::Kind;

/// Appends numbers and strings to the bytes of a file.
class BinaryOutput {
 public:
  Bytes bytes;

  void WriteByte(std::uint8_t value) { bytes.push_back(value); }
  void WriteTag(Tag tag) { WriteByte(static_cast<std::uint8_t>(tag)); }
  void WriteUnsigned(std::uint32_t value, int size = 4) {
    for (int i = 0; i < size; ++i) WriteByte(static_cast<std::uint8_t>(value >> 8 * i));
  }
  void WriteCount(std::size_t count) {
    if (count > std::numeric_limits<std::int32_t>::max())
      throw std::length_error("a list or text is too long for the file format");
    WriteUnsigned(static_cast<std::uint32_t>(count));
  }
  void WriteString(std::string_view text) {
    // The length in LEB128: 7 bits per byte, least significant first. The high bit is set in all bytes but
    // the last.
    std::size_t length = text.size();
    while (length >= 0x80) {
      WriteByte(static_cast<std::uint8_t>(length | 0x80));
      length >>= 7;
    }
    WriteByte(static_cast<std::uint8_t>(length));
    WriteBytes(AsBytes(text));
  }
  void WriteBytes(ByteView data) { bytes.insert(bytes.end(), data.begin(), data.end()); }
};

/// Writes the body of a file.
///
/// A body starts with its record types and the strings that occur more than once. The writer therefore makes
/// two passes over all values: the first collects the types and strings, the second writes the values.
class BodyWriter {
 public:
  BodyWriter(const RecordTypes& registry, bool enumsAsStrings)
      : registry(registry), enumsAsStrings(enumsAsStrings) {}

  /// Returns no value if there are too many record types. Throws if a type isn't registered.
  std::optional<Bytes> Write(const ValueType& type, const void* root) {
    Collect(type, root);
    if (storedTypes.size() > BinaryFormat::MaxTypes) return std::nullopt;
    WriteTypes();
    WriteStringPool();
    WriteValue(type, root);
    return std::move(output.bytes);
  }

 private:
  struct StoredType {
    std::uint8_t index;
    const RecordType* type;
    /// The record's members, in the order in which the file lists them.
    std::vector<const RecordType::Member*> members;
  };
  struct StringUse {
    std::uint32_t count = 0;
    std::uint32_t poolIndex = 0;

    bool IsPooled() const { return count > 1; }
  };
  using UsedString = std::pair<const std::string, StringUse>;

  struct TypedRecord {
    const RecordType& type;
    const void* address;
  };
  /// Returns a record and its type. If `value` is a pointer to a record, returns that record with its dynamic
  /// type.
  TypedRecord ResolveRecord(const ValueType& type, const void* value) const {
    if (type.kind != Kind::Pointer) return {FindRecordType(*type.type), value};
    const Record& record = *type.getPointee(value);
    return {FindRecordType(typeid(record)), dynamic_cast<const void*>(&record)};
  }
  const RecordType& FindRecordType(const std::type_info& cppType) const {
    if (const RecordType* recordType = registry.Find(cppType)) return *recordType;
    throw std::invalid_argument(std::string("unsupported type ") + cppType.name());
  }

  static const void* AddressOf(const RecordType::Member& member, const void* record) {
    return static_cast<const char*>(record) + member.offset;
  }

  static int GetEnumNumber(const void* value) {
    int number;
    std::memcpy(&number, value, sizeof number);
    return number;
  }

  /// Returns the name of an enumeration's value, or its number if it has no name.
  static std::string GetEnumText(const ValueType& type, const void* value) {
    const int number = GetEnumNumber(value);
    const bool hasName = number >= 0 && static_cast<std::size_t>(number) < type.names.size();
    return hasName ? std::string(type.names[number]) : std::to_string(number);
  }

  // --- First pass: collect types and strings

  /// Collects the record types and strings of a value, including those of its elements and members.
  void Collect(const ValueType& type, const void* value) {
    switch (type.kind) {
      case Kind::Text:
        return CollectString(*static_cast<const std::string*>(value));
      case Kind::Enum:
        if (enumsAsStrings) CollectString(GetEnumText(type, value));
        return;
      case Kind::List:
      case Kind::Map:
      case Kind::Optional:
        return type.forEach(value, [&](const void* key, const void* element) {
          if (key) Collect(*type.key, key);
          Collect(*type.element, element);
        });
      case Kind::Pointer:
        if (type.getPointee(value)) CollectRecord(type, value);
        return;
      case Kind::Record:
        return CollectRecord(type, value);
      case Kind::Bool:
      case Kind::Int:
      case Kind::Float:
        return;
      case Kind::Any:
        throw std::invalid_argument("unsupported type AnyValue");
    }
  }

  /// Adds the type of a record to `storedTypes`, the list of types at the start of the body. Then collects
  /// the types and strings of the record's members.
  void CollectRecord(const ValueType& type, const void* value) {
    const auto [recordType, record] = ResolveRecord(type, value);
    const auto [entry, isNew] = typesByRecord.try_emplace(&recordType);
    if (isNew) {
      entry->second = {static_cast<std::uint8_t>(storedTypes.size()), &recordType,
                       recordType.MembersInSerializationOrder()};
      storedTypes.push_back(&entry->second);
    }
    // Collect the strings of all fields before those of the properties: this determines the order of the
    // string pool.
    for (const bool isProperty : {false, true}) {
      for (const RecordType::Member& member : recordType.members) {
        if (member.property == isProperty) Collect(*member.type, AddressOf(member, record));
      }
    }
  }

  void CollectString(const std::string& text) {
    auto [used, isNew] = strings.try_emplace(text);
    if (isNew) stringPool.push_back(&*used);
    ++used->second.count;
  }

  // --- Second pass: write the body

  void WriteTypes() {
    output.WriteCount(storedTypes.size());
    for (const StoredType* stored : storedTypes) {
      output.WriteString(stored->type->storedName);
      output.WriteByte(static_cast<std::uint8_t>(stored->members.size()));
      for (const RecordType::Member* member : stored->members) output.WriteString(member->name);
    }
  }

  void WriteStringPool() {
    std::erase_if(stringPool, [](const UsedString* used) { return !used->second.IsPooled(); });
    output.WriteCount(stringPool.size());
    for (std::size_t i = 0; i < stringPool.size(); ++i) {
      stringPool[i]->second.poolIndex = static_cast<std::uint32_t>(i);
      output.WriteString(stringPool[i]->first);
    }
  }

  /// Writes a value: a tag that identifies its type, then its content.
  void WriteValue(const ValueType& type, const void* value) {
    switch (type.kind) {
      case Kind::Bool:
        return WriteInt(*static_cast<const bool*>(value));
      case Kind::Int:
        return WriteInt(*static_cast<const int*>(value));
      case Kind::Enum:
        return enumsAsStrings ? WriteText(GetEnumText(type, value)) : WriteInt(GetEnumNumber(value));
      case Kind::Float:
        output.WriteTag(Tag::Float);
        return output.WriteUnsigned(std::bit_cast<std::uint32_t>(*static_cast<const float*>(value)));
      case Kind::Text:
        return WriteText(*static_cast<const std::string*>(value));
      case Kind::Optional:
        if (type.count(value) == 0) return output.WriteTag(Tag::Null);
        return WriteElements(type, value);
      case Kind::List:
      case Kind::Map:
        output.WriteTag(type.kind == Kind::List ? Tag::List : Tag::Dictionary);
        output.WriteCount(type.count(value));
        return WriteElements(type, value);
      case Kind::Pointer:
        if (!type.getPointee(value)) return output.WriteTag(Tag::Null);
        return WriteRecord(type, value);
      case Kind::Record:
        return WriteRecord(type, value);
      case Kind::Any:
        return;  // `Collect` has already thrown an exception.
    }
  }

  void WriteElements(const ValueType& type, const void* container) {
    type.forEach(container, [&](const void* key, const void* element) {
      if (key) WriteValue(*type.key, key);
      WriteValue(*type.element, element);
    });
  }

  void WriteRecord(const ValueType& type, const void* value) {
    const auto [recordType, record] = ResolveRecord(type, value);
    const StoredType& stored = typesByRecord.at(&recordType);
    output.WriteByte(stored.index);
    for (const RecordType::Member* member : stored.members)
      WriteValue(*member->type, AddressOf(*member, record));
  }

  void WriteInt(int value) {
    output.WriteTag(Tag::Int);
    output.WriteUnsigned(static_cast<std::uint32_t>(value));
  }

  /// Writes the string itself, or its index if it is in the string pool.
  void WriteText(const std::string& text) {
    const StringUse& use = strings.at(text);
    if (use.IsPooled()) {
      output.WriteTag(Tag::PooledString);
      output.WriteUnsigned(use.poolIndex, BinaryFormat::PoolIndexSize(stringPool.size()));
    } else {
      output.WriteTag(Tag::String);
      output.WriteString(text);
    }
  }

  const RecordTypes& registry;
  const bool enumsAsStrings;
  BinaryOutput output;
  std::unordered_map<const RecordType*, StoredType> typesByRecord;
  /// The record types, in the order in which the file lists them.
  std::vector<const StoredType*> storedTypes;
  std::unordered_map<std::string, StringUse> strings;
  /// All strings in the order of their first use. `WriteStringPool` removes those that occur only once.
  std::vector<UsedString*> stringPool;
};

Bytes Compress(Bytes body, BinarySerializer::Compression compression) {
  using Compression = BinarySerializer::Compression;
  switch (compression) {
    case Compression::None:
      break;
    case Compression::Zlib:
      return Deflate(body, DeflateFormat::Zlib, /*level=*/9);
    case Compression::Deflate:
      return Deflate(body, DeflateFormat::Raw, /*level=*/6);
  }
  return body;
}

}  // namespace

/// Serializes a value to a complete file: the header and the compressed body. Returns no value if the file
/// format doesn't support the data's types.
std::optional<Bytes> BinarySerializer::Write(const ValueType& type, const void* root,
                                             const WriteOptions& options) const {
  try {
    std::optional<Bytes> body = BodyWriter(types, options.enumsAsStrings).Write(type, root);
    if (!body) return std::nullopt;

    BinaryOutput file;
    file.WriteBytes(AsBytes({BinaryFormat::Magic, sizeof BinaryFormat::Magic}));
    file.WriteByte(BinaryFormat::Version);
    file.WriteByte(static_cast<std::uint8_t>(options.compression));
    file.WriteCount(body->size());
    file.WriteUnsigned(Crc32(*body));
    file.WriteBytes(Compress(std::move(*body), options.compression));
    return std::move(file.bytes);
  } catch (const std::exception& error) {
    Log::Error(std::string("BinarySerializer: ") + error.what());
    return std::nullopt;
  }
}

}  // namespace Plotvane
