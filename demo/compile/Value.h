#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "StoryError.h"
#include "base/Utf.h"
#include "storage/RecordTypes.h"

namespace Plotvane::Compile {

// Reading and writing records whose types are known only at run time: commands and scene nodes.

/// Returns the name of a command or scene node as writers use it: "Audio.PlaySFX", "ImageNode".
std::string_view GetWriterName(const RecordType& type);

/// Parses "12" or "0.5". Throws for anything else.
float ParseNumber(std::string_view text);

/// Parses a value of a stored type: a number, a word, "a,b,c" for lists and for records of plain values,
/// "name:value,name:value" for maps. Returns false if the text doesn't fit the type.
bool ParseValue(const ValueType& type, void* value, std::string_view text, const RecordTypes& types);

/// Sets the record's member with this stored name. Throws if there is no such member or the text doesn't fit.
void SetMember(const RecordType& type, void* record, std::string_view name, std::string_view text,
               const RecordTypes& types);

/// Returns an empty string if the record has no text member with this name.
std::string GetTextMember(const RecordType& type, const void* record, std::string_view name);

/// Callbacks of `Visit`. Either may be empty.
struct Visitor {
  std::function<void(const RecordType& type, const void* record)> onRecord;
  std::function<void(const std::string& text)> onText;
};
/// Visits all records and texts in a value, including nested ones.
void Visit(const ValueType& type, const void* value, const RecordTypes& types, const Visitor& visitor);
void Visit(const RecordType& type, const void* record, const RecordTypes& types, const Visitor& visitor);

/// Returns the parts between the separators, without white space at their ends.
std::vector<std::string_view> Split(std::string_view text, char separator);

}  // namespace Plotvane::Compile
