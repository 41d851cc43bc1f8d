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

class Output {
 public:
  Bytes bytes;

  void Byte(std::uint8_t value) { bytes.push_back(value); }
  void Put(Tag tag) { Byte(static_cast<std::uint8_t>(tag)); }
  void Number(std::uint32_t value, int size = 4) {
    for (int i = 0; i < size; ++i) Byte(static_cast<std::uint8_t>(value >> 8 * i));
  }
  void Count(std::size_t count) {
    if (count > std::numeric_limits<std::int32_t>::max())
      throw std::length_error("more than files can count");
    Number(static_cast<std::uint32_t>(count));
  }
  void Text(std::string_view text) {
    std::size_t length = text.size();
    for (; length >= 0x80; length >>= 7) Byte(static_cast<std::uint8_t>(length | 0x80));
    Byte(static_cast<std::uint8_t>(length));
    Raw(AsBytes(text));
  }
  void Raw(ByteView data) { bytes.insert(bytes.end(), data.begin(), data.end()); }
};

/// One tree on its way into a file. It is walked twice: to find its record types and repeated texts, then to
/// write.
class Writer {
 public:
  Writer(const RecordTypes& registry, bool enumsAsStrings)
      : registry(registry), enumsAsStrings(enumsAsStrings) {}

  /// None when there are too many record types.
  std::optional<Bytes> Body(const ValueType& type, const void* root) {
    Collect(type, root);
    if (entries.size() > BinaryFormat::MaxTypes) return std::nullopt;

    output.Count(entries.size());
    for (const Entry* entry : entries) {
      output.Text(entry->type->storedName);
      output.Byte(static_cast<std::uint8_t>(entry->members.size()));
      for (const RecordType::Member* member : entry->members) output.Text(member->name);
    }

    std::erase_if(firstMet, [](const Text* text) { return text->second.count < 2; });
    output.Count(firstMet.size());
    for (std::size_t i = 0; i < firstMet.size(); ++i) {
      firstMet[i]->second.index = static_cast<std::uint32_t>(i);
      output.Text(firstMet[i]->first);
    }

    Value(type, root);
    return std::move(output.bytes);
  }

 private:
  struct Entry {
    std::uint8_t index;
    const RecordType* type;
    std::vector<const RecordType::Member*> members;
  };
  struct Use {
    std::uint32_t count = 0;
    std::uint32_t index = 0;
  };
  using Text = std::pair<const std::string, Use>;

  const RecordType& TypeOf(const ValueType& type, const void*& value) const {
    const std::type_info* found = type.type;
    if (type.kind == Kind::Pointer) {
      const Record* record = type.pointee(value);
      found = &typeid(*record);
      value = dynamic_cast<const void*>(record);
    }
    if (const RecordType* known = registry.Find(*found)) return *known;
    throw std::invalid_argument(std::string("unsupported type ") + found->name());
  }

  static int EnumNumber(const void* value) {
    int number;
    std::memcpy(&number, value, sizeof number);
    return number;
  }

  static std::string EnumText(const ValueType& type, const void* place) {
    const int value = EnumNumber(place);
    if (value >= 0 && static_cast<std::size_t>(value) < type.names.size())
      return std::string(type.names[value]);
    return std::to_string(value);
  }

  void Collect(const ValueType& type, const void* value) {
    switch (type.kind) {
      case Kind::Text:
        return CollectText(*static_cast<const std::string*>(value));
      case Kind::Enum:
        if (enumsAsStrings) CollectText(EnumText(type, value));
        return;
      case Kind::List:
      case Kind::Map:
      case Kind::Optional:
        return type.forEach(value, [&](const void* key, const void* element) {
          if (key) Collect(*type.key, key);
          Collect(*type.element, element);
        });
      case Kind::Pointer:
        if (!type.pointee(value)) return;
        [[fallthrough]];
      case Kind::Record: {
        const RecordType& record = TypeOf(type, value);
        if (auto [entry, isNew] = known.try_emplace(&record); isNew) {
          entry->second = {static_cast<std::uint8_t>(entries.size()), &record, record.FileOrder()};
          entries.push_back(&entry->second);
        }
        for (bool properties : {false, true}) {
          for (const RecordType::Member& member : record.members) {
            if (member.property == properties) Collect(*member.type, At(value, member));
          }
        }
        return;
      }
      case Kind::Bool:
      case Kind::Int:
      case Kind::Float:
        return;
      case Kind::Any:
        throw std::invalid_argument("unsupported type AnyValue");
    }
  }

  void CollectText(const std::string& text) {
    auto [found, isNew] = texts.try_emplace(text);
    if (isNew) firstMet.push_back(&*found);
    ++found->second.count;
  }

  void Value(const ValueType& type, const void* value) {
    switch (type.kind) {
      case Kind::Bool:
        return Int(*static_cast<const bool*>(value));
      case Kind::Int:
        return Int(*static_cast<const int*>(value));
      case Kind::Enum:
        return enumsAsStrings ? TextValue(EnumText(type, value)) : Int(EnumNumber(value));
      case Kind::Float:
        output.Put(Tag::Float);
        return output.Number(std::bit_cast<std::uint32_t>(*static_cast<const float*>(value)));
      case Kind::Text:
        return TextValue(*static_cast<const std::string*>(value));
      case Kind::Optional:
        if (type.count(value) == 0) return output.Put(Tag::Null);
        return type.forEach(value, [&](const void*, const void* element) { Value(*type.element, element); });
      case Kind::List:
      case Kind::Map:
        output.Put(type.kind == Kind::List ? Tag::List : Tag::Dictionary);
        output.Count(type.count(value));
        return type.forEach(value, [&](const void* key, const void* element) {
          if (key) Value(*type.key, key);
          Value(*type.element, element);
        });
      case Kind::Pointer:
        if (!type.pointee(value)) return output.Put(Tag::Null);
        [[fallthrough]];
      case Kind::Record: {
        const Entry& entry = known.at(&TypeOf(type, value));
        output.Byte(entry.index);
        for (const RecordType::Member* member : entry.members) Value(*member->type, At(value, *member));
        return;
      }
      case Kind::Any:
        return;  // `Collect` has refused it
    }
  }

  void Int(int value) {
    output.Put(Tag::Int);
    output.Number(static_cast<std::uint32_t>(value));
  }

  void TextValue(const std::string& text) {
    const Use& use = texts.at(text);
    if (use.count < 2) {
      output.Put(Tag::String);
      return output.Text(text);
    }
    output.Put(Tag::PooledString);
    output.Number(use.index, firstMet.size() <= 0xFF ? 1 : firstMet.size() <= 0xFFFF ? 2 : 4);
  }

  static const void* At(const void* record, const RecordType::Member& member) {
    return static_cast<const char*>(record) + member.offset;
  }

  const RecordTypes& registry;
  const bool enumsAsStrings;
  Output output;
  std::unordered_map<const RecordType*, Entry> known;
  std::vector<const Entry*> entries;
  std::unordered_map<std::string, Use> texts;
  /// The texts in the order in which the walk met them; only the pooled ones in the end.
  std::vector<Text*> firstMet;
};

}  // namespace

std::optional<Bytes> BinarySerializer::Write(const ValueType& type, const void* root,
                                             const WriteOptions& options) const try {
  std::optional<Bytes> body = Writer(types, options.enumsAsStrings).Body(type, root);
  if (!body) return std::nullopt;

  Output file;
  file.Raw(AsBytes({BinaryFormat::Magic, sizeof BinaryFormat::Magic}));
  file.Byte(BinaryFormat::Version);
  file.Byte(static_cast<std::uint8_t>(options.compression));
  file.Count(body->size());
  file.Number(Crc32(*body));
  switch (options.compression) {
    case Compression::None:
      file.Raw(*body);
      break;
    case Compression::Zlib:
      file.Raw(Deflate(*body, DeflateFormat::Zlib, 9));
      break;
    case Compression::Deflate:
      file.Raw(Deflate(*body, DeflateFormat::Raw, 6));
      break;
  }
  return std::move(file.bytes);
} catch (const std::exception& error) {
  Log::Error(std::string("BinarySerializer: ") + error.what());
  return std::nullopt;
}

}  // namespace Plotvane
