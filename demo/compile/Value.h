#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "base/Utf.h"
#include "storage/RecordTypes.h"

namespace Plotvane::Compile {

/// Something a writer can mend.
struct Mistake : std::runtime_error {
  using std::runtime_error::runtime_error;
  /// The same with its place in front, unless it is known already.
  Mistake At(const std::filesystem::path& file, int line) const;

 private:
  friend class Mistakes;
  bool hasPlace = false;
};

/// Those in pieces of the story that stand for themselves, so that its writer is told of all at once.
class Mistakes {
 public:
  /// Does something that may end with a mistake, or with several of them.
  void Note(const std::function<void()>& action);
  /// Ends what was begun if there were any.
  void Tell() const;

 private:
  std::vector<std::string> noted;
};

/// A command or node as writers know it: "Audio.PlaySFX", "ImageNode".
std::string_view NameOf(const RecordType& type);

/// "12" or "0.5"; anything else is a mistake.
float Number(std::string_view text);

/// Reads a value of a stored type from its text: a number, a word, "a,b,c" for lists and for records of plain
/// values, "name:value,name:value" for maps. False when the text doesn't fit.
bool SetFromText(const ValueType& type, void* value, std::string_view text, const RecordTypes& types);

/// Sets a record's member by its stored name.
void SetMember(const RecordType& type, void* record, std::string_view name, std::string_view text,
               const RecordTypes& types);

/// The text in a record's member; empty when it has no such text.
std::string TextIn(const RecordType& type, const void* record, std::string_view name);

/// What stands in a value, however deep. Either may be empty.
struct Visitor {
  std::function<void(const RecordType& type, const void* record)> onRecord;
  std::function<void(const std::string& text)> onText;
};
void Visit(const ValueType& type, const void* value, const RecordTypes& types, const Visitor& visitor);
void Visit(const RecordType& type, const void* record, const RecordTypes& types, const Visitor& visitor);

/// The pieces between the separators.
std::vector<std::string_view> Split(std::string_view text, char separator);

}  // namespace Plotvane::Compile
