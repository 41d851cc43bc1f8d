#pragma once

#include <functional>
#include <initializer_list>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Texture.h"
#include "platform/ui/Box.h"

namespace Plotvane::Ui {

/// What is wrong with a value in a layout file.
class AttributeError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// The parts of a value that is a list, such as "10 20".
std::vector<std::string_view> Words(std::string_view text);

/// What the values of attributes may refer to.
struct LayoutNames {
  /// Named colours: their values.
  std::map<std::string, std::string, std::less<>> colors;
  std::function<TexturePtr(const std::string& path)> findTexture;
};

/// One attribute of a layout file. The readers throw an AttributeError when the value is no such thing.
struct Attribute {
  std::string_view name;
  std::string_view value;
  /// Written as "landscape.NAME": counts when the screen is wider than high.
  bool landscape = false;
  const LayoutNames& names;

  float Number() const;
  bool Flag() const;
  /// "#RRGGBB", "#RRGGBBAA", or "@NAME" for a named one.
  Color AsColor() const;
  Length AsLength() const;
  /// One number for all sides, two for left and right, top and bottom, or four: left top right bottom.
  Edges AsEdges() const;
  TexturePtr AsTexture() const;

  template <class T>
  T OneOf(std::initializer_list<std::pair<std::string_view, T>> choices) const {
    std::string names;
    for (const auto& [word, choice] : choices) {
      if (word == value) return choice;
      names += (names.empty() ? "" : ", ") + std::string(word);
    }
    throw AttributeError("expected one of " + names);
  }
};

}  // namespace Plotvane::Ui
