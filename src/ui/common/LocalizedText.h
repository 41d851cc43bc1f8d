#pragma once

#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/ui/Text.h"

namespace Plotvane {

/// The texts of the user interface in the player's language.
///
/// Layouts contain keys instead of texts. Once a text element is registered, it shows the translation of its
/// key, and is updated when the language changes. A key without a translation is shown unchanged.
class LocalizedText {
 public:
  /// Translations by key.
  using Table = std::map<std::string, std::string>;
  /// A number or a text that replaces a placeholder.
  struct Value {
    Value(int number) : text(std::to_string(number)) {}
    Value(std::string text) : text(std::move(text)) {}
    std::string text;
  };

  std::string Get(const std::string& key) const;
  /// Replaces the placeholders "{0}", "{1}" and so on in the translation with the values.
  std::string Get(const std::string& key, std::initializer_list<Value> values) const;
  bool Has(const std::string& key) const { return table.contains(key); }

  void Register(Ui::Text& text);
  /// Registers all non-empty text elements in the subtree of `root`, including `root` itself.
  void RegisterTexts(Ui::Element& root);
  /// Unregisters `root` and all elements below it. They keep their current texts.
  void Unregister(const Ui::Element& root);

  /// Replaces all translations and updates the registered elements. The escape sequence "\n" in a translation
  /// becomes a line break.
  void SetI18N(const Table& translations);

  /// Returns the built-in texts for a language code such as "ja". Falls back to English if there are none.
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
