#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/Result.h"
#include "platform/ui/Attribute.h"
#include "platform/ui/Button.h"
#include "platform/ui/Element.h"

namespace pugi {
class xml_node;
}

namespace Plotvane::Ui {

/// Creates elements from layout files. Each tag is an element, each attribute one of its properties:
///
///   <column name="dialog" style="panel" width="80%">
///     <text name="caption" style="title">Chapter 1</text>
///     <button name="ok" style="primary" text="Continue"/>
///   </column>
///
/// Style files define styles, which are named lists of attributes, and named colors.
class LayoutReader {
 public:
  /// `findTexture` returns the texture for an image path in a layout.
  explicit LayoutReader(std::function<TexturePtr(const std::string& path)> findTexture = {})
      : names{{}, std::move(findTexture)} {}

  /// Adds an element type that layouts can use with this tag.
  void AddElementType(std::string tag, std::function<std::shared_ptr<Element>()> create) {
    elementTypes[std::move(tag)] = std::move(create);
  }

  /// Reads a style file. Returns an error message with file and line, or an empty string on success.
  ErrorMessage ReadStyles(const std::filesystem::path& file);

  /// Returns null if the layout has an error. `error` then receives a message with file and line.
  std::shared_ptr<Element> Read(const std::filesystem::path& file, std::string& error) const;
  std::shared_ptr<Element> ReadText(std::string_view xml, const std::string& fileName,
                                    std::string& error) const;

 private:
  class Builder;
  /// Pairs of an attribute's name and value.
  using Attributes = std::vector<std::pair<std::string, std::string>>;

  void ReadColorOrStyle(const pugi::xml_node& node);
  /// Returns the attributes of a style, including those of its base style.
  Attributes ReadStyle(const pugi::xml_node& node) const;

  LayoutNames names;
  std::map<std::string, Attributes, std::less<>> styles;
  std::map<std::string, std::function<std::shared_ptr<Element>()>, std::less<>> elementTypes;
};

/// Finds the elements of a layout by name and stores them in the fields of a screen:
///
///   Binder binder(root);
///   binder.Bind("caption", caption).OnClick("ok", [this] { Close(); });
///   error = binder.Errors();
class Binder {
 public:
  explicit Binder(Element& root) : root(root) {}

  template <class T>
  Binder& Bind(std::string_view name, T*& field) {
    field = root.Find<T>(name);
    if (!field) AddMissingElementError(name);
    return *this;
  }
  Binder& OnClick(std::string_view name, std::function<void()> action);

  /// Returns an error message that lists all elements that are missing or have the wrong type, or an empty
  /// string if all were found.
  [[nodiscard]] std::string Errors() const { return errors; }

 private:
  void AddMissingElementError(std::string_view name);

  Element& root;
  std::string errors;
};

}  // namespace Plotvane::Ui
