#pragma once

#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/ui/Text.h"

namespace Plotvane {

/// The program's own texts in the reader's language. Texts of layouts are keys: once registered they show
/// what the table has for them, also after a change of language. A key that the table lacks stands for
/// itself.
class LocalizedText {
 public:
  using Table = std::map<std::string, std::string>;
  struct Value {
    Value(int number) : text(std::to_string(number)) {}
    Value(std::string text) : text(std::move(text)) {}
    std::string text;
  };

  std::string Get(const std::string& key) const;
  /// The text with "{0}", "{1}" and so on replaced by the values.
  std::string Get(const std::string& key, std::initializer_list<Value> values) const;
  bool Has(const std::string& key) const { return table.contains(key); }

  void Register(Ui::Text& text);
  /// Every text of the tree that is not empty.
  void RegisterAll(Ui::Element& root);
  /// Forgets the element's text and all below it.
  void Unregister(const Ui::Element& root);

  /// Replaces the whole table. "\n" in a text becomes a line break.
  void SetI18N(const Table& translations);

  /// Texts that ship with the application. `language` is a code, as in "ja". English if there are none in
  /// that language.
  static Table BuiltInTexts(const std::string& language);

 private:
  struct Binding {
    std::weak_ptr<Ui::Element> text;
    std::string key;
  };

  Table table;
  std::vector<Binding> bindings;
};

}  // namespace Plotvane
