#include "ui/common/LocalizedText.h"

#include <fstream>

#include "base/Assets.h"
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
    const std::string place = "{" + std::to_string(index++) + "}";
    for (std::size_t at = 0; (at = text.find(place, at)) != std::string::npos; at += value.text.size())
      text.replace(at, place.size(), value.text);
  }
  return text;
}

void LocalizedText::Register(Ui::Text& text) {
  bindings.push_back({text.weak_from_this(), text.GetText()});
  text.SetText(Get(bindings.back().key));
}

void LocalizedText::RegisterAll(Ui::Element& root) {
  if (auto* text = dynamic_cast<Ui::Text*>(&root); text && !text->GetText().empty()) Register(*text);
  for (const auto& child : root.Children()) RegisterAll(*child);
}

void LocalizedText::Unregister(const Ui::Element& root) {
  std::erase_if(bindings, [&](const Binding& binding) { return binding.text.lock().get() == &root; });
  for (const auto& child : root.Children()) Unregister(*child);
}

void LocalizedText::SetI18N(const Table& translations) {
  table = translations;
  for (auto& [key, text] : table) {
    for (std::size_t at = 0; (at = text.find("\\n", at)) != std::string::npos;) text.replace(at, 2, "\n");
  }
  std::erase_if(bindings, [](const Binding& binding) { return binding.text.expired(); });
  for (const Binding& binding : bindings) {
    static_cast<Ui::Text&>(*binding.text.lock()).SetText(Get(binding.key));
  }
}

LocalizedText::Table LocalizedText::BuiltInTexts(const std::string& language) {
  // The name may come from a server.
  const auto own = AssetPath("texts/" + language + ".txt");
  const bool isThere = Files::IsPlainName(language) && std::filesystem::exists(own);
  Table table;
  std::ifstream in(isThere ? own : AssetPath("texts/en.txt"));
  for (std::string line; std::getline(in, line);) {
    const auto equals = line.find(" = ");
    if (equals != std::string::npos) table[line.substr(0, equals)] = line.substr(equals + 3);
  }
  return table;
}

}  // namespace Plotvane
