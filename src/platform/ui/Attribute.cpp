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

std::vector<std::string_view> Words(std::string_view text) {
  std::vector<std::string_view> words;
  while (true) {
    const std::size_t begin = text.find_first_not_of(' ');
    if (begin == std::string_view::npos) return words;
    text.remove_prefix(begin);
    words.push_back(text.substr(0, text.find(' ')));
    text.remove_prefix(words.back().size());
  }
}

float Attribute::Number() const {
  return ToNumber(value);
}

bool Attribute::Flag() const {
  return OneOf<bool>({{"true", true}, {"false", false}});
}

Color Attribute::AsColor() const {
  std::string_view text = value;
  if (text.starts_with('@')) {
    const auto named = names.colors.find(text.substr(1));
    if (named == names.colors.end()) throw AttributeError("there is no such color");
    text = named->second;
  }
  if (const auto color = ParseColor(text)) return *color;
  throw AttributeError("expected a color like #RRGGBB or #RRGGBBAA");
}

Length Attribute::AsLength() const {
  if (value == "content") return {};
  if (value == "fill") return Length::Fill();
  if (value.ends_with('%')) return Length::Share(ToNumber(value.substr(0, value.size() - 1)) / 100);
  return Length::Units(ToNumber(value));
}

Edges Attribute::AsEdges() const {
  const auto words = Words(value);
  const auto at = [&](std::size_t i) { return ToNumber(words[i]); };
  switch (words.size()) {
    case 1:
      return {at(0), at(0), at(0), at(0)};
    case 2:
      return {at(0), at(1), at(0), at(1)};
    case 4:
      return {at(0), at(1), at(2), at(3)};
    default:
      throw AttributeError("expected one, two or four numbers");
  }
}

TexturePtr Attribute::AsTexture() const {
  TexturePtr texture = names.findTexture ? names.findTexture(std::string(value)) : nullptr;
  if (!texture) throw AttributeError("there is no such picture");
  return texture;
}

bool Element::ReadAttribute(const Attribute& attribute) {
  const std::string_view key = attribute.name;
  Box& target = attribute.landscape ? landscapeBox ? *landscapeBox : landscapeBox.emplace(box) : box;
  constexpr std::pair<std::string_view, Alignment> across[] = {
      {"left", Alignment::Start}, {"center", Alignment::Center}, {"right", Alignment::End}};
  constexpr std::pair<std::string_view, Alignment> along[] = {
      {"top", Alignment::Start}, {"center", Alignment::Center}, {"bottom", Alignment::End}};
  const auto alignX = [&] { return attribute.OneOf<Alignment>({across[0], across[1], across[2]}); };
  const auto alignY = [&] { return attribute.OneOf<Alignment>({along[0], along[1], along[2]}); };

  if (key == "width") return target.width = attribute.AsLength(), true;
  if (key == "height") return target.height = attribute.AsLength(), true;
  if (key == "min-width") return target.minimumWidth = attribute.Number(), true;
  if (key == "max-width") return target.maximumWidth = attribute.Number(), true;
  if (key == "min-height") return target.minimumHeight = attribute.Number(), true;
  if (key == "max-height") return target.maximumHeight = attribute.Number(), true;
  if (key == "shrink-to") return target.shrunkHeight = attribute.Number(), true;
  if (key == "aspect") return target.aspect = attribute.Number(), true;
  if (key == "x") return target.alignX = alignX(), true;
  if (key == "y") return target.alignY = alignY(), true;
  if (key == "margin") return target.margin = attribute.AsEdges(), true;
  if (key == "padding") return target.padding = attribute.AsEdges(), true;
  if (key == "spacing") return target.spacing = attribute.Number(), true;
  if (key == "children-x") return target.alignChildrenX = alignX(), true;
  if (key == "children-y") return target.alignChildrenY = alignY(), true;
  if (key == "arrange") {
    target.arrangement = attribute.OneOf<Arrangement>({{"layers", Arrangement::Layers},
                                                       {"row", Arrangement::Row},
                                                       {"column", Arrangement::Column},
                                                       {"flow", Arrangement::Flow}});
    return true;
  }
  if (attribute.landscape) throw AttributeError("only sizes and places can differ in landscape");

  if (key == "name") return name = attribute.value, true;
  if (key == "active") return active = attribute.Flag(), true;
  if (key == "enabled") return enabled = attribute.Flag(), true;
  if (key == "blocks") return blocksPointer = attribute.Flag(), true;
  if (key == "settles") return inputDelay = attribute.Number(), true;
  if (key == "main") return isDefaultControl = attribute.Flag(), true;
  if (key == "opacity") return transform.opacity = attribute.Number(), true;
  if (key == "fill") return background.fill = attribute.AsColor(), true;
  if (key == "fill-below") return background.bottomFill = attribute.AsColor(), true;
  if (key == "radius") return background.radius = attribute.Number(), true;
  if (key == "border") return background.border = attribute.AsColor(), true;
  if (key == "border-width") return background.borderWidth = attribute.Number(), true;
  if (key == "shadow") return background.shadow = attribute.Number(), true;
  if (key == "entrance") {
    entrance = attribute.OneOf<Entrance>({{"none", Entrance::None},
                                          {"fade", Entrance::Fade},
                                          {"rise", Entrance::Rise},
                                          {"grow", Entrance::Grow},
                                          {"veil", Entrance::Backdrop}});
    return true;
  }
  return false;
}

}  // namespace Plotvane::Ui
