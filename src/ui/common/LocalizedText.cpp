#include "ui/common/LocalizedText.h"

#include <fstream>

#include "base/Assets.h"
#include "base/Utf.h"
#include "platform/files/Files.h"

namespace Plotvane {

std::string LocalizedText::Get(const std::string& key) const {
  const auto found = table.find(key);
  return found == table.end() ? key : found->second;
}

std::string LocalizedText::Get(const std::string& key, std::initializer_list<Value> values) const {
  std::string text = Get(key);
  int index = 0;
  for (const Value& value : values) {
    ReplaceAll(text, "{" + std::to_string(index) + "}", value.text);
    ++index;
  }
  return text;
}

void LocalizedText::Register(Ui::Text& text) {
  const std::string key = text.GetText();
  bindings.push_back({text.weak_from_this(), key});
  text.SetText(Get(key));
}

void LocalizedText::RegisterTexts(Ui::Element& root) {
  auto* const text = dynamic_cast<Ui::Text*>(&root);
  if (text && !text->GetText().empty()) Register(*text);
  for (const auto& child : root.Children()) RegisterTexts(*child);
}

void LocalizedText::Unregister(const Ui::Element& root) {
  std::erase_if(bindings, [&](const Binding& binding) { return binding.text.lock().get() == &root; });
  for (const auto& child : root.Children()) Unregister(*child);
}

void LocalizedText::SetI18N(const Table& translations) {
  table = translations;
  for (auto& [key, text] : table) ReplaceAll(text, "\\n", "\n");

  std::erase_if(bindings, [](const Binding& binding) { return binding.text.expired(); });
  for (const Binding& binding : bindings) {
    static_cast<Ui::Text&>(*binding.text.lock()).SetText(Get(binding.key));
  }
}

// Reads the texts of the user interface in a language, or in English if there is no translation. Each line of
// `assets/texts/LANGUAGE.txt` has the form "KEY = TEXT".
LocalizedText::Table LocalizedText::BuiltInTexts(const std::string& language) {
  // `language` may come from a server. Accept only plain file names, to prevent path traversal with "../x".
  const auto translatedFile = AssetPath("texts/" + language + ".txt");
  const bool isTranslated = Files::IsValidFileName(language) && std::filesystem::exists(translatedFile);
  std::ifstream file(isTranslated ? translatedFile : AssetPath("texts/en.txt"));

  Table table;
  const std::string separator = " = ";
  for (std::string line; std::getline(file, line);) {
    const std::size_t keyEnd = line.find(separator);
    if (keyEnd != std::string::npos) table[line.substr(0, keyEnd)] = line.substr(keyEnd + separator.size());
  }
  return table;
}

}  // namespace Plotvane
