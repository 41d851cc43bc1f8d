#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/Utf.h"
#include "storage/BinaryFormat.h"
#include "storage/BinaryInput.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

using BinaryFormat::Tag;
using Kind = ValueType::Kind;

/// Nesting limit for values. Deeper nesting could overflow the stack.
constexpr int MaxDepth = 256;

/// Rounds toward zero. Numbers outside the range of `int` become its smallest or largest value.
int ToSaturatedInt(float value) {
  constexpr float intLimit = 2147483648.f;  // 2^31
  if (std::isnan(value)) return 0;
  if (value >= intLimit) return std::numeric_limits<int>::max();
  if (value <= -intLimit) return std::numeric_limits<int>::min();
  return static_cast<int>(value);
}

/// Parses the name of an enumeration value, ignoring case, or its number.
std::optional<int> ParseEnumValue(const ValueType& type, std::string_view text) {
  const auto isSameName = [&](std::string_view name) { return EqualsIgnoreCase(name, text); };
  const auto name = std::ranges::find_if(type.names, isSameName);
  if (name == type.names.end()) return ToInt(text);
  return static_cast<int>(name - type.names.begin());
}

/// Parses an enumeration value that is stored as text. A list of values, separated by commas, is combined
/// with a bitwise OR.
int ParseEnum(const ValueType& type, std::string_view text) {
  int combined = 0;
  std::size_t begin = 0;
  while (begin <= text.size()) {
    const std::size_t end = std::min(text.find(',', begin), text.size());
    const std::optional<int> value = ParseEnumValue(type, Trimmed(text.substr(begin, end - begin)));
    if (!value) throw CorruptDataError("unknown enumeration value " + std::string(text));
    combined |= *value;
    begin = end + 1;
  }
  return combined;
}

/// Reads the body of a file.
///
/// The file may come from an older or newer version of the program, so its values can have unexpected types.
/// Such a value is reported and skipped, and its member keeps its default. Only a corrupt file aborts
/// reading, with a CorruptDataError.
///
/// Functions that read a value receive its expected type and the address at which to store it. If the type is
/// null, they skip the value.
class BodyReader {
 public:
  BodyReader(const RecordTypes& registry, const BinarySerializer::ReadOptions& options, ByteView body)
      : registry(registry), options(options), input(body), memoryLeft(options.memoryLimit) {}

  /// Returns false if the file contains null or a value of another type.
  bool Read(const ValueType& type, void* root) {
    // `AnyValue` also accepts files with more record types than this program writes.
    const std::size_t maxTypes = type.kind == Kind::Any ? 0xFF : BinaryFormat::MaxTypes;
    if (!ReadTypes(maxTypes)) return false;
    ReadStringPool();
    const Outcome outcome = ReadValue(&type, root);
    ReportWrongType(outcome, type, /*location=*/"");
    return outcome.state == Outcome::Done;
  }

 private:
  /// A record type as the file describes it.
  struct StoredType {
    std::string name;
    std::vector<std::string> memberNames;
    /// The registered type for records with this name. If it is null, the records are skipped, unless they
    /// are read as an `AnyValue`.
    const RecordType* type = nullptr;
    /// Whether records of an unknown type are skipped without a message.
    bool skipSilently = false;
    /// The members of `type`, in the order in which the file stores their values. Null for members that
    /// `type` doesn't have.
    std::vector<const RecordType::Member*> members;
  };

  /// The result of reading a value.
  struct Outcome {
    /// Done: the value was stored, or skipped because the caller doesn't need it.
    enum { Done, Null, WrongType } state = Done;
    /// For WrongType: the name of the type in the file.
    std::string_view storedType = {};
  };

  /// Tracks the nesting depth while a value is being read.
  class NestingLevel {
   public:
    explicit NestingLevel(int& depth) : depth(depth) {
      if (++depth > MaxDepth) throw CorruptDataError("nested too deep");
    }
    ~NestingLevel() { --depth; }
    NestingLevel(const NestingLevel&) = delete;
    NestingLevel& operator=(const NestingLevel&) = delete;

   private:
    int& depth;
  };

  // --- The type list and the string pool at the start of the body

  /// Reads the names and members of the file's record types, and finds the registered type for each of them.
  /// Returns false if there are too many.
  bool ReadTypes(std::size_t maxTypes) {
    const std::size_t count = input.ReadCount("types");
    if (count > maxTypes) {
      ReportError("unimplemented extended types " + std::to_string(count) + " > 127\n");
      return false;
    }
    for (std::size_t i = 0; i < count; ++i) {
      StoredType& stored = types.emplace_back();
      stored.name = input.ReadString();
      stored.memberNames.resize(input.ReadByte());
      for (std::string& name : stored.memberNames) name = input.ReadString();
      FindRegisteredType(stored);
    }
    return true;
  }

  /// Finds the registered type that has the stored name, and its members that have the stored member names.
  void FindRegisteredType(StoredType& stored) {
    stored.type = registry.Find(stored.name);
    if (!stored.type && options.typeFactory) {
      stored.type = options.typeFactory(stored.name);
      stored.skipSilently = !stored.type;
    }
    for (const std::string& name : stored.memberNames) {
      stored.members.push_back(stored.type ? stored.type->Find(name) : nullptr);
    }
  }

  void ReadStringPool() {
    const std::size_t count = input.ReadCount("pooled texts");
    ChargeMemoryBudget(count * sizeof(std::string));
    stringPool.resize(count);
    for (std::string& text : stringPool) text = input.ReadString();
  }

  // --- Values

  /// Reads the next value and stores it in `destination`. Skips the value if `type` is null.
  Outcome ReadValue(const ValueType* type, void* destination) {
    if (type && type->kind == Kind::Optional) return ReadOptional(*type, destination);
    const std::uint8_t tag = input.ReadByte();
    if (type && type->kind == Kind::Any) return ReadAny(tag, *static_cast<AnyValue*>(destination));
    // The tag of a record is the index of its type.
    if (tag < types.size()) return ReadRecord(types[tag], type, destination);
    switch (static_cast<Tag>(tag)) {
      case Tag::Int:
        return StoreInt(static_cast<int>(input.ReadUnsigned()), type, destination);
      case Tag::Float:
        return StoreFloat(std::bit_cast<float>(input.ReadUnsigned()), type, destination);
      case Tag::String:
        return StoreString(input.ReadString(), type, destination);
      case Tag::PooledString:
        return StoreString(ReadPooledString(), type, destination);
      case Tag::List:
        return ReadList(type, destination);
      case Tag::Dictionary:
        return ReadMap(type, destination);
      case Tag::Null:
        break;
    }
    return StoreNull(type, destination);
  }

  void SkipValues(std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) ReadValue(nullptr, nullptr);
  }

  Outcome ReadOptional(const ValueType& type, void* destination) {
    const Outcome outcome = ReadValue(type.element, type.append(destination));
    if (outcome.state != Outcome::Done) type.clear(destination);
    return outcome;
  }

  static Outcome StoreNull(const ValueType* type, void* destination) {
    if (type && type->clear) type->clear(destination);
    return {Outcome::Null};
  }

  /// Stores an integer in a member of any type that can hold it.
  static Outcome StoreInt(int value, const ValueType* type, void* destination) {
    if (!type) return {Outcome::Done};
    switch (type->kind) {
      case Kind::Bool:
        *static_cast<bool*>(destination) = value > 0;
        return {Outcome::Done};
      case Kind::Int:
      case Kind::Enum:
        std::memcpy(destination, &value, sizeof value);
        return {Outcome::Done};
      case Kind::Float:
        *static_cast<float*>(destination) = static_cast<float>(value);
        return {Outcome::Done};
      default:
        return {Outcome::WrongType, "Int32"};
    }
  }

  static Outcome StoreFloat(float value, const ValueType* type, void* destination) {
    if (!type) return {Outcome::Done};
    if (type->kind == Kind::Float) {
      *static_cast<float*>(destination) = value;
    } else if (type->kind == Kind::Int) {
      *static_cast<int*>(destination) = ToSaturatedInt(value);
    } else {
      return {Outcome::WrongType, "Single"};
    }
    return {Outcome::Done};
  }

  /// Stores a text. If an enumeration is expected, stores the value with this name.
  Outcome StoreString(const std::string& text, const ValueType* type, void* destination) {
    if (!type) return {Outcome::Done};
    if (type->kind == Kind::Text) {
      ChargeMemoryBudget(text.size());
      *static_cast<std::string*>(destination) = text;
    } else if (type->kind == Kind::Enum) {
      return StoreInt(ParseEnum(*type, text), type, destination);
    } else {
      return {Outcome::WrongType, "String"};
    }
    return {Outcome::Done};
  }

  /// Reads a record. Stores it if `destination` is a record of the same type or a matching pointer, otherwise
  /// discards it.
  Outcome ReadRecord(const StoredType& stored, const ValueType* type, void* destination) {
    const NestingLevel level(depth);
    if (!stored.type) {
      if (!stored.skipSilently) ReportError("type not found: " + stored.name);
      SkipValues(stored.members.size());
      return StoreNull(type, destination);
    }
    const bool isDestinationRecord =
        type && type->kind == Kind::Record && registry.Find(*type->type) == stored.type;
    if (!isDestinationRecord) return ReadNewRecord(stored, type, destination);
    ReadMembers(stored, destination);
    return {Outcome::Done};
  }

  /// Creates a record and reads its members. If `type` is a matching pointer type, makes the pointer at
  /// `destination` point to the new record. Otherwise, the record is discarded.
  Outcome ReadNewRecord(const StoredType& stored, const ValueType* type, void* destination) {
    ChargeMemoryBudget(stored.type->size);
    const std::shared_ptr<void> record = stored.type->create();
    ReadMembers(stored, record.get());
    if (!type) return {Outcome::Done};
    const Outcome wrongType{Outcome::WrongType, stored.type->ShortName()};
    if (type->kind != Kind::Pointer || !stored.type->asRecord) return wrongType;
    const std::shared_ptr<Record> pointee(record, stored.type->asRecord(record.get()));
    const bool isStored = type->setPointee(destination, pointee);
    return isStored ? Outcome{Outcome::Done} : wrongType;
  }

  void ReadMembers(const StoredType& stored, void* record) {
    for (const RecordType::Member* member : stored.members) {
      if (member) {
        const Outcome outcome = ReadValue(member->type, static_cast<char*>(record) + member->offset);
        ReportWrongType(outcome, *member->type, " in ", member->name);
      } else {
        SkipValues(1);
      }
    }
  }

  /// Reads a list. If no list is expected, skips its elements and reports the error.
  Outcome ReadList(const ValueType* type, void* destination) {
    const NestingLevel level(depth);
    const auto count = input.ReadOptionalCount();
    if (!type || type->kind != Kind::List) {
      ReportUnexpectedList(type);
      SkipValues(count.value_or(0));
      return StoreNull(type, destination);
    }
    if (!count) {
      ReportError("Unable to instantiate array of type " + NameOf(type->element));
      return StoreNull(type, destination);
    }
    type->clear(destination);
    for (std::size_t i = 0; i < *count; ++i) {
      ChargeMemoryBudget(type->element->size);
      const Outcome outcome = ReadValue(type->element, type->append(destination));
      ReportWrongType(outcome, *type->element, " in list");
    }
    return {Outcome::Done};
  }

  void ReportUnexpectedList(const ValueType* expected) const {
    if (expected && expected->kind == Kind::Map) {
      ReportError("Unable to instantiate array of type " + NameOf(expected->key));
    } else {
      ReportError("Array deserialisation failed: " + NameOf(expected) + " is not an array nor list");
    }
  }

  /// Reads a map. If no map is expected, skips its entries and reports the error.
  Outcome ReadMap(const ValueType* type, void* destination) {
    const NestingLevel level(depth);
    const std::size_t count = input.ReadOptionalCount().value_or(0);
    if (!type || type->kind != Kind::Map) {
      ReportError("Dictionary deserialisation failed: " + NameOf(type) + " is not a dictionary");
      SkipValues(2 * count);
      return StoreNull(type, destination);
    }
    type->clear(destination);
    for (std::size_t i = 0; i < count; ++i) ReadMapEntry(*type, destination);
    return {Outcome::Done};
  }

  /// Reads an entry and adds it to the map. Reports an error instead if the key or the value has the wrong
  /// type, or if the key is null or already in the map.
  void ReadMapEntry(const ValueType& mapType, void* map) {
    ChargeMemoryBudget(mapType.key->size + mapType.element->size);
    Outcome value;
    const auto readKeyAndValue = [&](void* keyTarget, void* valueTarget) {
      const Outcome key = ReadValue(mapType.key, keyTarget);
      value = ReadValue(mapType.element, valueTarget);
      return key.state == Outcome::Done && value.state != Outcome::WrongType;
    };
    // `insert` creates an empty key and value. It adds them if `readKeyAndValue` succeeds and the key is new.
    const bool isAdded = mapType.insert(map, readKeyAndValue);
    if (isAdded) return;
    // Report all errors as errors of the value, even if only the key is invalid. The message then names the
    // value's type twice.
    const std::string storedType =
        value.state == Outcome::WrongType ? std::string(value.storedType) : NameOf(mapType.element);
    ReportWrongType({Outcome::WrongType, storedType}, *mapType.element, " in dictionary");
  }

  const std::string& ReadPooledString() {
    const std::size_t index = input.ReadUnsigned(BinaryFormat::PoolIndexSize(stringPool.size()));
    if (index >= stringPool.size()) throw CorruptDataError("text missing from the pool");
    return stringPool[index];
  }

  // --- Values of unknown types

  /// Reads a value of any type. Records become maps. `tag`: the first byte of the value, which identifies its
  /// type and has already been read.
  Outcome ReadAny(std::uint8_t tag, AnyValue& destination) {
    const NestingLevel level(depth);
    if (tag < types.size()) {
      ReadAnyRecord(types[tag], destination.value.emplace<AnyValue::Map>());
      return {Outcome::Done};
    }
    switch (static_cast<Tag>(tag)) {
      case Tag::Int:
        destination.value = static_cast<int>(input.ReadUnsigned());
        return {Outcome::Done};
      case Tag::Float:
        destination.value = std::bit_cast<float>(input.ReadUnsigned());
        return {Outcome::Done};
      case Tag::String:
        destination.value = input.ReadString();
        return {Outcome::Done};
      case Tag::PooledString: {
        const std::string& text = ReadPooledString();
        destination.value = text;
        ChargeMemoryBudget(text.size());
        return {Outcome::Done};
      }
      case Tag::List: {
        const auto count = input.ReadOptionalCount();
        if (!count) return {Outcome::Null};
        auto& list = destination.value.emplace<AnyValue::List>();
        for (std::size_t i = 0; i < *count; ++i) list.push_back(ReadAnyElement());
        return {Outcome::Done};
      }
      case Tag::Dictionary:
        ReadAnyMap(destination.value.emplace<AnyValue::Map>());
        return {Outcome::Done};
      case Tag::Null:
        break;
    }
    return {Outcome::Null};
  }

  /// Reads a record as a map from member names to values. The first entry has the name of the record's type.
  void ReadAnyRecord(const StoredType& stored, AnyValue::Map& map) {
    map.push_back({{"$type"}, {stored.name}});
    for (const std::string& name : stored.memberNames) {
      const bool isRepeated = std::ranges::count(map, AnyValue{name}, &AnyValue::MapEntry::key) > 0;
      if (isRepeated) throw CorruptDataError("repeated member " + name);
      ChargeMemoryBudget(sizeof(AnyValue) + name.size());
      map.push_back({{name}, ReadAnyElement()});
    }
  }

  void ReadAnyMap(AnyValue::Map& map) {
    const std::size_t count = input.ReadOptionalCount().value_or(0);
    for (std::size_t i = 0; i < count; ++i) {
      AnyValue key = ReadAnyElement();
      if (key == AnyValue()) throw CorruptDataError("entry without a key");
      map.push_back({std::move(key), ReadAnyElement()});
    }
  }

  AnyValue ReadAnyElement() {
    ChargeMemoryBudget(sizeof(AnyValue));
    AnyValue element;
    ReadValue(&ValueTypeOf<AnyValue>(), &element);
    return element;
  }

  // --- Limits and messages

  /// Throws if the file needs more memory than allowed. A small compressed file can expand to any size.
  void ChargeMemoryBudget(std::size_t size) {
    if (size > memoryLeft) throw CorruptDataError("too much data");
    memoryLeft -= size;
  }

  std::string NameOf(const ValueType* type) const {
    if (!type) return "";
    const RecordType* record = type->kind == Kind::Record ? registry.Find(*type->type) : nullptr;
    return std::string(record ? record->ShortName() : type->name);
  }

  /// Reports an error if the value has the wrong type. `location` and `memberName` end the message, as in
  /// "... in list" or "... in title".
  void ReportWrongType(const Outcome& outcome, const ValueType& expected, std::string_view location,
                       std::string_view memberName = "") const {
    if (outcome.state != Outcome::WrongType) return;
    const ValueType& type = expected.kind == Kind::Optional ? *expected.element : expected;
    ReportError("Invalid cast: " + std::string(outcome.storedType) + " to " + NameOf(&type) +
                std::string(location) + std::string(memberName));
  }

  void ReportError(const std::string& message) const {
    if (options.onError) options.onError(message);
  }

  const RecordTypes& registry;
  const BinarySerializer::ReadOptions& options;
  BinaryInput input;
  std::vector<StoredType> types;
  std::vector<std::string> stringPool;
  std::size_t memoryLeft;
  int depth = 0;
};

}  // namespace

/// Reads the value in a file into `root`. Returns false if the file is corrupt, or if it contains null or a
/// value of another type.
bool BinarySerializer::Read(ByteView file, const ValueType& type, void* root,
                            const ReadOptions& options) const {
  try {
    Bytes decompressionBuffer;
    const ByteView body = ReadBody(file, decompressionBuffer, options.memoryLimit);
    return BodyReader(types, options, body).Read(type, root);
  } catch (const std::exception& error) {
    if (options.onError) options.onError(error.what());
    return false;
  }
}

}  // namespace Plotvane
