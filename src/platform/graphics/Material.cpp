#include "platform/graphics/Material.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

void Material::Set(PropertyId name, MaterialValue value) {
  const auto entry = std::lower_bound(values.begin(), values.end(), name,
                                      [](const auto& element, PropertyId id) { return element.first < id; });
  if (entry != values.end() && entry->first == name) {
    entry->second = std::move(value);
  } else {
    values.emplace(entry, name, std::move(value));
  }
}

const MaterialValue* Material::Find(PropertyId name) const {
  for (const auto& [id, value] : values) {
    if (id == name) return &value;
  }
  return nullptr;
}

void Material::SetKeyword(PropertyId name, bool enabled) {
  const auto position = std::lower_bound(keywords.begin(), keywords.end(), name);
  const bool wasEnabled = position != keywords.end() && *position == name;
  if (enabled && !wasEnabled) keywords.insert(position, name);
  if (!enabled && wasEnabled) keywords.erase(position);
}

void Material::SetTint(const Color& color, float saturation) {
  constexpr PropertyId ColorProperty = "_Color", SaturationProperty = "_Saturation",
                       SaturationKeyword = "SATURATION";
  Set(ColorProperty, color);
  Set(SaturationProperty, saturation);
  const bool changesSaturation = std::abs(saturation - 1) > 0.001F;
  SetKeyword(SaturationKeyword, changesSaturation);
}

}  // namespace Plotvane
