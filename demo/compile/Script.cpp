#include "Script.h"

#include <algorithm>
#include <fstream>

#include "Letters.h"

namespace Plotvane::Compile {
namespace {

/// How many words of its own a line has before what readers see. Most have all up to a colon.
std::size_t OwnWords(std::string_view first) {
  static const std::map<std::string_view, std::size_t> titles{{"popup", 1},  {"yesno", 1},   {"title", 1},
                                                              {"player", 1}, {"speaker", 2}, {"episode", 3}};
  const auto found = titles.find(first);
  if (found != titles.end()) return found->second;
  return std::ranges::count(Languages, first) > 0 ? 1 : std::string::npos;
}

/// The line in plain letters. Where readers see it, other blanks are meant, as before a French question mark.
std::string WithPlainWords(std::string_view line) {
  const std::u32string text = ToUtf32(line);
  std::size_t end = 0, words = 0, own = text.npos;
  for (; end < text.size() && text[end] != ':' && words != own; ++end) {
    if (end == 0 || !IsBlank(text[end]) || IsBlank(text[end - 1])) continue;
    if (++words == 1) own = OwnWords(Trimmed(Plain(ToUtf8(text.substr(0, end)))));
  }
  return Plain(ToUtf8(text.substr(0, end))) + Composed(ToUtf8(text.substr(end)));
}

}  // namespace

const std::string& Line::In(const std::string& language) const {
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
  std::ifstream in(FileAt(file.parent_path(), file.filename()));
  if (!in) throw Mistake(file.string() + " can't be read");
  Script script{file, {{}}};
  int number = 0;
  for (std::string raw; std::getline(in, raw);) {
    ++number;
    if (SanitizeUtf8(raw) != raw || raw.find('\0') != raw.npos)
      throw Mistake("This isn't stored as UTF-8: save the file in that encoding").At(file, number);
    std::ranges::replace_if(
        raw, [](unsigned char c) { return c < ' '; }, ' ');
    raw = WithPlainWords(raw);
    std::string_view text = Trimmed(raw);
    if (text.empty() || text[0] == '#') continue;
    auto& lines = script.sections.back().lines;
    if (text.starts_with("==")) {
      const std::string name(Trimmed(text.substr(2)));
      if (name.empty() || name[0] == '=') throw Mistake("Write: == NAME").At(file, number);
      if (script.Find(name)) throw Mistake("There are two parts \"" + name + "\"").At(file, number);
      script.sections.push_back({name, {}});
    } else if (raw[0] != ' ' || lines.empty()) {
      lines.push_back({std::string(text), {}, number});
    } else {
      const auto language = TakeWord(text);
      const bool isLanguage = std::ranges::count(Languages, language) > 0;
      // It is still to be written.
      if (isLanguage && text.empty()) continue;
      if (!isLanguage && language != "yes" && language != "no")
        throw Mistake("\"" + std::string(language) +
                      "\" is no language of the player: below a line stand only its translations, ru and ja")
            .At(file, number);
      if (!lines.back().translations.emplace(language, text).second)
        throw Mistake("\"" + std::string(language) + "\" stands below this line twice").At(file, number);
    }
  }
  return script;
}

const Section* Script::Find(std::string_view name) const {
  const auto found = std::ranges::find(sections, name, &Section::name);
  return found == sections.end() ? nullptr : &*found;
}

void Script::CheckParts() const {
  for (const Line& line : sections.front().lines)
    At(line, [] { throw Mistake("This belongs to no part: write == NAME above it"); });
}

}  // namespace Plotvane::Compile
