#include "Script.h"

#include <algorithm>
#include <fstream>

#include "Letters.h"
#include "SourceFiles.h"

namespace Plotvane::Compile {
namespace {

/// Returns how many words stand before the text that players see: 1 for "popup TITLE", 2 for "speaker ID
/// NAME". In dialogue and options the text begins after the first colon: returns `npos`.
std::size_t CountWordsBeforeText(std::string_view firstWord) {
  static const std::map<std::string_view, std::size_t> counts{{"popup", 1},  {"yesno", 1},   {"title", 1},
                                                              {"player", 1}, {"speaker", 2}, {"episode", 3}};
  const auto found = counts.find(firstWord);
  if (found != counts.end()) return found->second;
  const bool isTranslation = std::ranges::count(Languages, firstWord) > 0;
  return isTranslation ? 1 : std::string::npos;
}

/// Normalizes the command, names and parameters of a line. The text that players see keeps its special
/// spaces, such as the one before a French question mark.
std::string NormalizeLine(std::string_view line) {
  const std::u32string text = ToUtf32(line);
  std::size_t textStart = 0;
  std::size_t wordCount = 0, wordsBeforeText = std::string::npos;
  for (; textStart < text.size() && text[textStart] != ':' && wordCount != wordsBeforeText; ++textStart) {
    const bool isWordEnd =
        textStart > 0 && IsSpaceSeparator(text[textStart]) && !IsSpaceSeparator(text[textStart - 1]);
    if (!isWordEnd) continue;
    ++wordCount;
    if (wordCount == 1)
      wordsBeforeText = CountWordsBeforeText(Trimmed(Plain(ToUtf8(text.substr(0, textStart)))));
  }
  return Plain(ToUtf8(text.substr(0, textStart))) + ComposeAccents(ToUtf8(text.substr(textStart)));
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

Script Script::Read(const std::filesystem::path& file) {
  std::ifstream in = OpenSourceFile(file);
  Script script{file, {{}}};
  ErrorCollector errors;
  int number = 0;
  for (std::string text; std::getline(in, text);) {
    ++number;
    const Line line{text, {}, number};
    script.RunAt(line, [&] { CheckEncoding(text); });
    errors.Run([&] { script.RunAt(line, [&] { AddLine(script, text, number); }); });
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
    throw StoryError("this line belongs to no part; write == NAME above it").At(file, lines.front().number);
}

}  // namespace Plotvane::Compile
