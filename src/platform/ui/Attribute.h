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
#include "platform/ui/LayoutSettings.h"

namespace Plotvane::Ui {

/// Thrown if an attribute has an invalid value. The message says what is wrong with it.
class AttributeError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// Splits a text such as "10 20" at its spaces.
std::vector<std::string_view> SplitWords(std::string_view text);

/// The colors and images to which attributes can refer by name.
struct LayoutNames {
  /// Maps names to values such as "#1E202B".
  std::map<std::string, std::string, std::less<>> colors;
  std::function<TexturePtr(const std::string& path)> findTexture;
};

struct NumberRange {
  float min = 0, max = 0;
};

/// One attribute of a layout file. The functions that convert its value throw an AttributeError if the value
/// is invalid.
struct Attribute {
  std::string_view name;
  std::string_view value;
  /// Whether the attribute has the prefix "landscape." and only applies in landscape orientation.
  bool landscape = false;
  const LayoutNames& names;

  float AsNumber() const;
  bool AsBool() const;
  /// Converts "#RRGGBB", "#RRGGBBAA" or "@NAME", the name of a color.
  Color AsColor() const;
  /// Converts "content", "fill", a percentage or a number of units.
  Length AsLength() const;
  /// Converts one number for all sides, two numbers (left and right, top and bottom) or four (left, top,
  /// right, bottom).
  Insets AsInsets() const;
  /// Converts two numbers, the minimum and the maximum.
  NumberRange AsRange() const;
  Alignment AsVerticalAlignment() const;
  TexturePtr AsTexture() const;

  /// Converts the text to an enum value. `options` lists the valid texts with their values.
  template <class T>
  T AsEnum(std::initializer_list<std::pair<std::string_view, T>> options) const {
    std::string optionNames;
    for (const auto& [optionName, option] : options) {
      if (optionName == value) return option;
      optionNames += (optionNames.empty() ? "" : ", ") + std::string(optionName);
    }
    throw AttributeError("expected one of " + optionNames);
  }
};

/// Sets a field and returns true. Shortens functions that return true for known attributes.
template <class T, class Value>
bool Assign(T& field, Value&& value) {
  field = std::forward<Value>(value);
  return true;
}

}  // namespace Plotvane::Ui
