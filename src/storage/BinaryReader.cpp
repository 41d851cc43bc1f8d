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

constexpr int MaxDepth = 256;

int Truncated(float value) {
  if (std::isnan(value)) return 0;
  if (value >= 2147483648.f) return std::numeric_limits<int>::max();
  return value <= -2147483648.f ? std::numeric_limits<int>::min() : static_cast<int>(value);
}

/// A name in any letter case, a number, or several of them with commas between, which are combined.
int EnumValue(const ValueType& type, std::string_view text) {
  int value = 0;
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t end = std::min(text.find(',', start), text.size());
    const std::string_view name = Trimmed(text.substr(start, end - start));
    const auto same = [&](std::string_view other) { return EqualsIgnoreCase(name, other); };
    const auto known = std::ranges::find_if(type.names, same);
    const std::optional<int> number =
        known == type.names.end() ? ToInt(name) : static_cast<int>(known - type.names.begin());
    if (!number) throw CorruptDataError("unknown enumeration value " + std::string(text));
    value |= *number;
    start = end + 1;
  }
  return value;
}

class Reader {
 public:
  Reader(const RecordTypes& registry, const BinarySerializer::ReadOptions& options, ByteView body)
      : registry(registry), options(options), input(body), memoryLeft(options.memoryLimit) {}

  /// False when there is no root, or one of another type.
  bool Root(const ValueType& type, void* root) {
    if (!ReadTypes(type.kind == Kind::Any ? 0xFF : BinaryFormat::MaxTypes)) return false;
    const std::size_t count = input.Count("pooled texts");
    Spend(count * sizeof(std::string));
    pool.resize(count);
    for (std::string& text : pool) text = input.Text();
    const Found found = Read(&type, root);
    Report(found, type, "");
    return found.state == Found::Set;
  }

 private:
  /// A record type as the file has it.
  struct StoredType {
    std::string name;
    std::vector<std::string> memberNames;
    /// None when today's program doesn't know it.
    const RecordType* type = nullptr;
    bool dropSilently = false;
    /// One for each name; none where the record has lost the member.
    std::vector<const RecordType::Member*> members;
  };

  /// What came of a value: it went to its place, it was null, or a thing of this name doesn't fit there.
  struct Found {
    enum { Set, Null, Misfit } state = Set;
    std::string_view name = {};
  };

  bool ReadTypes(std::size_t limit) {
    const std::size_t count = input.Count("types");
    if (count > limit) {
      Error("unimplemented extended types " + std::to_string(count) + " > 127\n");
      return false;
    }
    for (std::size_t i = 0; i < count; ++i) {
      StoredType& stored = types.emplace_back();
      stored.name = input.Text();
      stored.memberNames.resize(input.Byte());
      for (std::string& name : stored.memberNames) name = input.Text();
      Resolve(stored);
    }
    return true;
  }

  void Resolve(StoredType& stored) {
    stored.type = registry.Find(stored.name);
    if (!stored.type && options.typeFactory) {
      stored.type = options.typeFactory(stored.name);
      stored.dropSilently = !stored.type;
    }
    for (const std::string& name : stored.memberNames) {
      stored.members.push_back(stored.type ? stored.type->Find(name) : nullptr);
    }
  }

  /// Reads one value of the type, or reads over one when there is no type.
  Found Read(const ValueType* type, void* target) {
    if (type && type->kind == Kind::Optional) {
      const Found found = Read(type->element, type->append(target));
      if (found.state != Found::Set) type->clear(target);
      return found;
    }
    const std::uint8_t tag = input.Byte();
    if (type && type->kind == Kind::Any) {
      return Nested([&] { return ReadAny(tag, static_cast<AnyValue*>(target)->value); });
    }
    if (tag < types.size()) return Nested([&] { return ReadRecord(types[tag], type, target); });
    switch (static_cast<Tag>(tag)) {
      case Tag::Int:
        return PutInt(static_cast<int>(input.Number()), type, target);
      case Tag::Float:
        return PutFloat(std::bit_cast<float>(input.Number()), type, target);
      case Tag::String:
        return PutText(input.Text(), type, target);
      case Tag::PooledString:
        return PutText(PooledText(), type, target);
      case Tag::List:
        return Nested([&] { return ReadList(type, target); });
      case Tag::Dictionary:
        return Nested([&] { return ReadMap(type, target); });
      case Tag::Null:
        break;
    }
    return PutNull(type, target);
  }

  template <class Part>
  Found Nested(const Part& part) {
    if (++depth > MaxDepth) throw CorruptDataError("nested too deep");
    const Found found = part();
    --depth;
    return found;
  }

  static Found PutNull(const ValueType* type, void* target) {
    if (type && type->clear) type->clear(target);
    return {Found::Null};
  }

  static Found PutInt(int value, const ValueType* type, void* target) {
    if (!type) return {};
    switch (type->kind) {
      case Kind::Bool:
        *static_cast<bool*>(target) = value > 0;
        return {};
      case Kind::Int:
      case Kind::Enum:
        std::memcpy(target, &value, sizeof value);
        return {};
      case Kind::Float:
        *static_cast<float*>(target) = static_cast<float>(value);
        return {};
      default:
        return {Found::Misfit, "Int32"};
    }
  }

  static Found PutFloat(float value, const ValueType* type, void* target) {
    if (!type) return {};
    if (type->kind == Kind::Float) {
      *static_cast<float*>(target) = value;
    } else if (type->kind == Kind::Int) {
      *static_cast<int*>(target) = Truncated(value);
    } else {
      return {Found::Misfit, "Single"};
    }
    return {};
  }

  Found PutText(const std::string& text, const ValueType* type, void* target) {
    if (!type) return {};
    if (type->kind == Kind::Text) {
      Spend(text.size());
      *static_cast<std::string*>(target) = text;
    } else if (type->kind == Kind::Enum) {
      return PutInt(EnumValue(*type, text), type, target);
    } else {
      return {Found::Misfit, "String"};
    }
    return {};
  }

  Found ReadRecord(const StoredType& stored, const ValueType* type, void* target) {
    if (!stored.type) {
      if (!stored.dropSilently) Error("type not found: " + stored.name);
      for (std::size_t i = 0; i < stored.members.size(); ++i) Read(nullptr, nullptr);
      return PutNull(type, target);
    }
    if (type && type->kind == Kind::Record && registry.Find(*type->type) == stored.type) {
      ReadMembers(stored, target);
      return {};
    }
    Spend(stored.type->size);
    const std::shared_ptr<void> made = stored.type->create();
    ReadMembers(stored, made.get());
    if (!type) return {};
    if (type->kind == Kind::Pointer && stored.type->asRecord &&
        type->point(target, {made, stored.type->asRecord(made.get())})) {
      return {};
    }
    return {Found::Misfit, stored.type->ShortName()};
  }

  void ReadMembers(const StoredType& stored, void* record) {
    for (const RecordType::Member* member : stored.members) {
      if (member) {
        const Found found = Read(member->type, static_cast<char*>(record) + member->offset);
        Report(found, *member->type, " in ", member->name);
      } else {
        Read(nullptr, nullptr);
      }
    }
  }

  Found ReadList(const ValueType* type, void* target) {
    const auto count = input.CountOrNone();
    if (!type || type->kind != Kind::List) {
      Error(type && type->kind == Kind::Map
                ? "Unable to instantiate array of type " + NameOf(type->key)
                : "Array deserialisation failed: " + NameOf(type) + " is not an array nor list");
      for (std::size_t i = 0; i < count.value_or(0); ++i) Read(nullptr, nullptr);
      return PutNull(type, target);
    }
    if (!count) {
      Error("Unable to instantiate array of type " + NameOf(type->element));
      return PutNull(type, target);
    }
    type->clear(target);
    for (std::size_t i = 0; i < *count; ++i) {
      Spend(type->element->size);
      Report(Read(type->element, type->append(target)), *type->element, " in list");
    }
    return {};
  }

  Found ReadMap(const ValueType* type, void* target) {
    const std::size_t count = input.CountOrNone().value_or(0);
    if (!type || type->kind != Kind::Map) {
      Error("Dictionary deserialisation failed: " + NameOf(type) + " is not a dictionary");
      for (std::size_t i = 0; i < 2 * count; ++i) Read(nullptr, nullptr);
      return PutNull(type, target);
    }
    type->clear(target);
    for (std::size_t i = 0; i < count; ++i) {
      Spend(type->key->size + type->element->size);
      Found value;
      const bool added = type->insert(target, [&](void* keyPlace, void* valuePlace) {
        const Found key = Read(type->key, keyPlace);
        value = Read(type->element, valuePlace);
        return key.state == Found::Set && value.state != Found::Misfit;
      });
      if (added) continue;
      const std::string name = value.state == Found::Misfit ? std::string(value.name) : NameOf(type->element);
      Report({Found::Misfit, name}, *type->element, " in dictionary");
    }
    return {};
  }

  /// Takes a value as it stands, record members by name.
  Found ReadAny(std::uint8_t tag, decltype(AnyValue::value)& target) {
    if (tag < types.size()) {
      AnyValue::Map& map = target.emplace<AnyValue::Map>();
      map.keys = {{"$type"}};
      map.values = {{types[tag].name}};
      for (const std::string& name : types[tag].memberNames) {
        if (std::ranges::count(map.keys, AnyValue{name})) throw CorruptDataError("repeated member " + name);
        Spend(sizeof(AnyValue) + name.size());
        map.keys.push_back({name});
        map.values.push_back(ReadAnyElement());
      }
      return {};
    }
    switch (static_cast<Tag>(tag)) {
      case Tag::Int:
        target = static_cast<int>(input.Number());
        return {};
      case Tag::Float:
        target = std::bit_cast<float>(input.Number());
        return {};
      case Tag::String:
        target = input.Text();
        return {};
      case Tag::PooledString:
        Spend(target.emplace<std::string>(PooledText()).size());
        return {};
      case Tag::List: {
        const auto count = input.CountOrNone();
        if (!count) return {Found::Null};
        auto& list = target.emplace<AnyValue::List>();
        for (std::size_t i = 0; i < *count; ++i) list.push_back(ReadAnyElement());
        return {};
      }
      case Tag::Dictionary: {
        auto& map = target.emplace<AnyValue::Map>();
        for (std::size_t left = input.CountOrNone().value_or(0); left > 0; --left) {
          map.keys.push_back(ReadAnyElement());
          if (map.keys.back() == AnyValue()) throw CorruptDataError("entry without a key");
          map.values.push_back(ReadAnyElement());
        }
        return {};
      }
      case Tag::Null:
        break;
    }
    return {Found::Null};
  }

  AnyValue ReadAnyElement() {
    Spend(sizeof(AnyValue));
    AnyValue element;
    Read(&ValueTypeOf<AnyValue>(), &element);
    return element;
  }

  const std::string& PooledText() {
    const std::size_t index = input.Number(pool.size() <= 0xFF ? 1 : pool.size() <= 0xFFFF ? 2 : 4);
    if (index >= pool.size()) throw CorruptDataError("text missing from the pool");
    return pool[index];
  }

  void Spend(std::size_t size) {
    if (size > memoryLeft) throw CorruptDataError("too much data");
    memoryLeft -= size;
  }

  std::string NameOf(const ValueType* type) const {
    if (!type) return "";
    const RecordType* record = type->kind == Kind::Record ? registry.Find(*type->type) : nullptr;
    return std::string(record ? record->ShortName() : type->name);
  }

  void Report(const Found& found, const ValueType& wanted, std::string_view where,
              std::string_view member = "") {
    if (found.state != Found::Misfit || !options.onError) return;
    const ValueType& type = wanted.kind == Kind::Optional ? *wanted.element : wanted;
    Error("Invalid cast: " + std::string(found.name) + " to " + NameOf(&type) + std::string(where) +
          std::string(member));
  }

  void Error(const std::string& message) const {
    if (options.onError) options.onError(message);
  }

  const RecordTypes& registry;
  const BinarySerializer::ReadOptions& options;
  BinaryInput input;
  std::vector<StoredType> types;
  std::vector<std::string> pool;
  std::size_t memoryLeft;
  int depth = 0;
};

}  // namespace

bool BinarySerializer::Read(ByteView file, const ValueType& type, void* root,
                            const ReadOptions& options) const try {
  Bytes inflated;
  const std::optional<ByteView> body = CreateReadStream(file, inflated, options);
  return body && Reader(types, options, *body).Root(type, root);
} catch (const std::exception& error) {
  if (options.onError) options.onError(error.what());
  return false;
}

}  // namespace Plotvane
