#pragma once

#include <string>
#include <string_view>

#include "base/Utf.h"
#include "story/RecordTypes.h"

namespace Plotvane::Compile {

/// Something a writer can mend: the message names the file and the line.
struct Mistake : std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// Reads a value of a stored type from its text: a number, a word, "a,b,c" for lists and for records of plain
/// values, "name:value,name:value" for maps. False when the text doesn't fit.
bool SetFromText(const ValueType& type, void* value, std::string_view text, const RecordTypes& types);

/// Sets a record's member by its stored name.
void SetMember(const RecordType& type, void* record, std::string_view name, std::string_view text,
               const RecordTypes& types);

/// The pieces between the separators.
std::vector<std::string_view> Split(std::string_view text, char separator);

}  // namespace Plotvane::Compile
