#include "platform/ui/Attribute.h"

#include <charconv>
#include <cmath>

#include "platform/text/Markup.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

namespace {

float ToNumber(std::string_view text) {
  float number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc{} || end != text.data() + text.size() || !std::isfinite(number)) {
    throw AttributeError("expected a number");
  }
  return number;
}

}  // namespace

std::vector<std::string_view> SplitWords(std::string_view text) {
  std::vector<std::string_view> words;
  while (true) {
    const std::size_t begin = text.find_first_not_of(' ');
    if (begin == std::string_view::npos) return words;
    text.remove_prefix(begin);
    words.push_back(text.substr(0, text.find(' ')));
    text.remove_prefix(words.back().size());
  }
}

float Attribute::AsNumber() const {
  return ToNumber(value);
}

bool Attribute::AsBool() const {
  return AsEnum<bool>({{"true", true}, {"false", false}});
}

Color Attribute::AsColor() const {
  std::string_view text = value;
  if (text.starts_with('@')) {
    const auto named = names.colors.find(text.substr(1));
    if (named == names.colors.end()) throw AttributeError("unknown color");
    text = named->second;
  }
  if (const auto color = ParseColor(text)) return *color;
  throw AttributeError("expected a color like #RRGGBB or #RRGGBBAA");
}

Length Attribute::AsLength() const {
  if (value == "content") return {};
  if (value == "fill") return Length::Fill();
  if (value.ends_with('%'))
    return Length::FractionOfParent(ToNumber(value.substr(0, value.size() - 1)) / 100);
  return Length::Units(ToNumber(value));
}

// Converts the widths of a margin or padding: "10" for all sides, "10 20" for left/right and top/bottom,
// "10 20 10 0" for left, top, right and bottom.
Insets Attribute::AsInsets() const {
  const auto words = SplitWords(value);
  if (words.size() == 1) {
    const float all = ToNumber(words[0]);
    return {all, all, all, all};
  }
  if (words.size() == 2) {
    const float horizontal = ToNumber(words[0]), vertical = ToNumber(words[1]);
    return {.left = horizontal, .top = vertical, .right = horizontal, .bottom = vertical};
  }
  if (words.size() == 4) {
    return {.left = ToNumber(words[0]),
            .top = ToNumber(words[1]),
            .right = ToNumber(words[2]),
            .bottom = ToNumber(words[3])};
  }
  throw AttributeError("expected one, two or four numbers");
}

NumberRange Attribute::AsRange() const {
  const auto words = SplitWords(value);
  if (words.size() != 2) throw AttributeError("expected two numbers");
  return {.min = ToNumber(words[0]), .max = ToNumber(words[1])};
}

Alignment Attribute::AsVerticalAlignment() const {
  return AsEnum<Alignment>(
      {{"top", Alignment::Start}, {"center", Alignment::Center}, {"bottom", Alignment::End}});
}

TexturePtr Attribute::AsTexture() const {
  TexturePtr texture = names.findTexture ? names.findTexture(std::string(value)) : nullptr;
  if (!texture) throw AttributeError("the image is missing or can't be read");
  return texture;
}

namespace {

Alignment ReadHorizontalAlignment(const Attribute& attribute) {
  return attribute.AsEnum<Alignment>(
      {{"left", Alignment::Start}, {"center", Alignment::Center}, {"right", Alignment::End}});
}

Arrangement ReadArrangement(const Attribute& attribute) {
  return attribute.AsEnum<Arrangement>({{"layers", Arrangement::Layers},
                                        {"row", Arrangement::Row},
                                        {"column", Arrangement::Column},
                                        {"flow", Arrangement::Flow}});
}

Entrance ReadEntrance(const Attribute& attribute) {
  return attribute.AsEnum<Entrance>({{"none", Entrance::None},
                                     {"fade", Entrance::Fade},
                                     {"rise", Entrance::Rise},
                                     {"grow", Entrance::Grow},
                                     {"veil", Entrance::BackdropFade}});
}

/// Applies an attribute for the size or position of an element. Returns false for other attributes.
bool ReadLayoutSetting(const Attribute& attribute, LayoutSettings& settings) {
  const std::string_view key = attribute.name;
  if (key == "width") return Assign(settings.width, attribute.AsLength());
  if (key == "height") return Assign(settings.height, attribute.AsLength());
  if (key == "min-width") return Assign(settings.minimumWidth, attribute.AsNumber());
  if (key == "max-width") return Assign(settings.maximumWidth, attribute.AsNumber());
  if (key == "min-height") return Assign(settings.minimumHeight, attribute.AsNumber());
  if (key == "max-height") return Assign(settings.maximumHeight, attribute.AsNumber());
  if (key == "shrink-to") return Assign(settings.shrunkHeight, attribute.AsNumber());
  if (key == "aspect") return Assign(settings.aspect, attribute.AsNumber());
  if (key == "x") return Assign(settings.alignX, ReadHorizontalAlignment(attribute));
  if (key == "y") return Assign(settings.alignY, attribute.AsVerticalAlignment());
  if (key == "margin") return Assign(settings.margin, attribute.AsInsets());
  if (key == "padding") return Assign(settings.padding, attribute.AsInsets());
  if (key == "spacing") return Assign(settings.spacing, attribute.AsNumber());
  if (key == "children-x") return Assign(settings.alignChildrenX, ReadHorizontalAlignment(attribute));
  if (key == "children-y") return Assign(settings.alignChildrenY, attribute.AsVerticalAlignment());
  if (key == "arrange") return Assign(settings.arrangement, ReadArrangement(attribute));
  return false;
}

/// Applies an attribute for the background of an element. Returns false for other attributes.
bool ReadBackgroundSetting(const Attribute& attribute, Background& background) {
  const std::string_view key = attribute.name;
  if (key == "fill") return Assign(background.fill, attribute.AsColor());
  if (key == "fill-below") return Assign(background.bottomFill, attribute.AsColor());
  if (key == "radius") return Assign(background.radius, attribute.AsNumber());
  if (key == "border") return Assign(background.border, attribute.AsColor());
  if (key == "border-width") return Assign(background.borderWidth, attribute.AsNumber());
  if (key == "shadow") return Assign(background.shadow, attribute.AsNumber());
  return false;
}

}  // namespace

// Applies an attribute of a layout file, such as `width="80%"`. Returns false if the element has no attribute
// of this name.
bool Element::ReadAttributeIfKnown(const Attribute& attribute) {
  if (attribute.landscape) {
    ReadLandscapeOverride(attribute);
    return true;
  }
  if (attribute.name == "name") return Assign(name, attribute.value);
  // The first function that knows the attribute applies it.
  return ReadLayoutSetting(attribute, layoutSettings) || ReadBackgroundSetting(attribute, background) ||
         ReadVisibilityAttribute(attribute) || ReadInputHandlingAttribute(attribute) ||
         ReadTypeSpecificAttribute(attribute);
}

// Applies an attribute such as `landscape.width="50%"`, which replaces `width` in landscape orientation.
void Element::ReadLandscapeOverride(const Attribute& attribute) {
  // The landscape settings start as a copy of the portrait settings.
  if (!landscapeSettings) landscapeSettings = layoutSettings;
  const bool isKnown = ReadLayoutSetting(attribute, *landscapeSettings);
  if (!isKnown) throw AttributeError("only sizes and positions can differ in landscape");
}

// Applies an attribute that defines whether and how the element is shown. Returns false for other attributes.
bool Element::ReadVisibilityAttribute(const Attribute& attribute) {
  if (attribute.name == "active") return Assign(active, attribute.AsBool());
  if (attribute.name == "opacity") return Assign(transform.opacity, attribute.AsNumber());
  if (attribute.name == "entrance") return Assign(entrance, ReadEntrance(attribute));
  return false;
}

// Applies an attribute that defines how the element reacts to input. Returns false for other attributes.
bool Element::ReadInputHandlingAttribute(const Attribute& attribute) {
  if (attribute.name == "enabled") return Assign(enabled, attribute.AsBool());
  if (attribute.name == "blocks") return Assign(blocksPointer, attribute.AsBool());
  if (attribute.name == "settles") return Assign(inputDelay, attribute.AsNumber());
  if (attribute.name == "main") return Assign(isDefaultControl, attribute.AsBool());
  return false;
}

}  // namespace Plotvane::Ui
