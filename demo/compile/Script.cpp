#include "Script.h"

#include <algorithm>
#include <fstream>

namespace Plotvane::Compile {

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
  std::ifstream in(file);
  if (!in) throw Mistake(file.string() + " can't be read");
  Script script{file, {{}}};
  int number = 0;
  for (std::string raw; std::getline(in, raw);) {
    // Some editors put this mark in front of the first letter.
    if (++number == 1 && raw.starts_with("\xEF\xBB\xBF")) raw.erase(0, 3);
    if (ValidUtf8(raw) != raw || raw.find('\0') != raw.npos)
      throw Mistake("This isn't stored as UTF-8: save the file in that encoding").At(file, number);
    std::ranges::replace_if(
        raw, [](unsigned char c) { return c < ' '; }, ' ');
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
