#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ui/Attribute.h"
#include "platform/ui/Button.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Makes elements from layout files, in which every tag is an element and every attribute one of its
/// properties:
///
///   <column name="dialog" style="panel" width="80%">
///     <text name="caption" style="title">Chapter 1</text>
///     <button name="ok" style="primary" text="Continue"/>
///   </column>
///
/// Styles are named lists of attributes, colours named values for them; both come from style files.
class LayoutReader {
 public:
  /// `findTexture` gives the pictures that layouts name.
  explicit LayoutReader(std::function<TexturePtr(const std::string& path)> findTexture = {})
      : names{{}, std::move(findTexture)} {}

  /// Registers an element type under its tag.
  void AddElementType(std::string tag, std::function<std::shared_ptr<Element>()> create) {
    kinds[std::move(tag)] = std::move(create);
  }

  /// Adds colours and styles. A message when something is wrong, with file and line; empty otherwise.
  std::string ReadStyles(const std::filesystem::path& file);

  /// Null and a message, with file and line, when the layout is broken.
  std::shared_ptr<Element> Read(const std::filesystem::path& file, std::string& error) const;
  std::shared_ptr<Element> ReadText(std::string_view xml, const std::string& fileName,
                                    std::string& error) const;

 private:
  class Builder;
  using Attributes = std::vector<std::pair<std::string, std::string>>;

  LayoutNames names;
  std::map<std::string, Attributes, std::less<>> styles;
  std::map<std::string, std::function<std::shared_ptr<Element>()>, std::less<>> kinds;
};

/// Ties the fields of a view to the elements of its layout, by name:
///
///   std::string missing = Binder(root).Bind("caption", caption).OnClick("ok", [this] { OnOK(); }).Missing();
class Binder {
 public:
  explicit Binder(Element& root) : root(root) {}

  template <class T>
  Binder& Bind(std::string_view name, T*& field) {
    field = root.Find<T>(name);
    if (!field) Miss(name);
    return *this;
  }
  Binder& OnClick(std::string_view name, std::function<void()> action);

  /// A message that names all elements that the layout lacks, or has as another kind; empty when all are
  /// there.
  [[nodiscard]] std::string Missing() const { return missing; }

 private:
  void Miss(std::string_view name);

  Element& root;
  std::string missing;
};

}  // namespace Plotvane::Ui
