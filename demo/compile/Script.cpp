#include "Script.h"

#include <algorithm>
#include <fstream>

#include "Letters.h"
#include "SourceFiles.h"

namespace Plotvane::Compile {
namespace {

/// Returns the position behind the first words of the line and the space after them.
std::size_t SkipWords(const std::u32string& line, std::size_t count) {
  std::size_t position = 0;
  for (std::size_t i = 0; i < count; ++i) {
    while (position < line.size() && IsSpaceSeparator(line[position])) ++position;
    while (position < line.size() && !IsSpaceSeparator(line[position])) ++position;
  }
  return std::min(position + 1, line.size());
}

/// Returns where the text that players see begins. In dialogue and options it follows the first colon, in
/// other lines a fixed number of words: 1 in "popup TITLE | TEXT", 2 in "speaker ID NAME".
std::size_t FindTextStart(const std::u32string& line) {
  static const std::map<std::string, std::size_t, std::less<>> wordsBeforeText{
      {"popup", 1}, {"yesno", 1}, {"title", 1}, {"player", 1}, {"speaker", 2}, {"episode", 3}};
  const std::size_t colon = std::min(line.find(U':'), line.size());
  const std::string firstWords = Plain(ToUtf8(line.substr(0, SkipWords(line, 1))));
  const std::string_view keyword = Trimmed(firstWords);
  const bool isTranslation = std::ranges::count(Languages, keyword) > 0;
  if (isTranslation) return std::min(colon, SkipWords(line, 1));
  const auto found = wordsBeforeText.find(keyword);
  return found == wordsBeforeText.end() ? colon : std::min(colon, SkipWords(line, found->second));
}

/// Normalizes the command, names and parameters of a line. The text that players see keeps its special
/// spaces, such as the one before a French question mark.
std::string NormalizeLine(std::string_view line) {
  const std::u32string characters = ToUtf32(line);
  const std::size_t textStart = FindTextStart(characters);
  return Plain(ToUtf8(characters.substr(0, textStart))) +
         ComposeAccents(ToUtf8(characters.substr(textStart)));
}

void CheckEncoding(const std::string& line) {
  const bool isUtf8 = SanitizeUtf8(line) == line && line.find('\0') == line.npos;
  if (!isUtf8) throw StoryError("this file isn't encoded as UTF-8; save it in that encoding");
}

void AddSection(Script& script, std::string_view heading, int number) {
  const std::string name(Trimmed(heading.substr(2)));
  if (name.empty() || name[0] == '=') throw StoryError("expected: == NAME");
  if (script.Find(name)) throw StoryError("duplicate part \"" + name + "\"");
  script.sections.push_back({name, {}, number});
}

/// Adds "ru TEXT" to the line above it.
void AddTranslation(Line& line, std::string_view text) {
  const std::string language(TakeWord(text));
  const bool isLanguage = std::ranges::count(Languages, language) > 0;
  // Writers prepare empty lines for translators.
  if (isLanguage && text.empty()) return;
  if (!isLanguage && language != "yes" && language != "no") {
    throw StoryError("unknown language \"" + language +
                     "\"; only translations (ru TEXT, ja TEXT) and the answers to \"yesno\" are indented");
  }
  const bool isNew = line.translations.emplace(language, text).second;
  if (!isNew) throw StoryError("duplicate \"" + language + "\" for the same line");
}

/// Adds a line of the file to the script: "== NAME" begins a section, and an indented line is a translation.
void AddLine(Script& script, std::string rawLine, int number) {
  std::ranges::replace_if(
      rawLine, [](unsigned char c) { return c < ' '; }, ' ');
  const std::string line = NormalizeLine(rawLine);
  const std::string_view text = Trimmed(line);
  if (text.empty() || text[0] == '#') return;
  std::vector<Line>& lines = script.sections.back().lines;
  const bool isIndented = line[0] == ' ';
  if (text.starts_with("==")) {
    AddSection(script, text, number);
  } else if (isIndented && !lines.empty()) {
    AddTranslation(lines.back(), text);
  } else {
    lines.push_back({std::string(text), {}, number});
  }
}

}  // namespace

const std::string& Line::GetText(const std::string& language) const {
  const auto found = translations.find(language);
  return found == translations.end() ? text : found->second;
}

std::string_view TakeWord(std::string_view& text) {
  text = Trimmed(text);
  const auto end = text.find(' ');
  const auto word = text.substr(0, end);
  text = end == std::string_view::npos ? std::string_view() : Trimmed(text.substr(end));
  return word;
}

// Reads a text file and divides it into sections. Throws the errors of all lines at once.
Script Script::Read(const std::filesystem::path& file) {
  std::ifstream in = OpenSourceFile(file);
  const Section unnamedSection;
  Script script{file, {unnamedSection}};
  ErrorCollector errors;
  int number = 0;
  for (std::string text; std::getline(in, text);) {
    ++number;
    const Line line{text, {}, number};
    // With another encoding most lines are invalid, so this error isn't collected, but ends the function.
    script.LocateErrors(line, [&] { CheckEncoding(text); });
    errors.Run([&] { script.LocateErrors(line, [&] { AddLine(script, text, number); }); });
  }
  errors.ThrowIfAny();
  return script;
}

const Section* Script::Find(std::string_view name) const {
  const auto found = std::ranges::find(sections, name, &Section::name);
  return found == sections.end() ? nullptr : &*found;
}

std::vector<std::string> Script::GetSectionNames() const {
  std::vector<std::string> names;
  for (const Section& section : sections) names.push_back(section.name);
  return names;
}

void Script::CheckAllLinesHaveSection() const {
  const std::vector<Line>& lines = sections.front().lines;
  if (!lines.empty())
    throw StoryError("this line belongs to no part; write == NAME above it")
        .WithLocation(file, lines.front().number);
}

}  // namespace Plotvane::Compile
