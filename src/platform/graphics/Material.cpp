#include "platform/graphics/Material.h"

#include <algorithm>

namespace Plotvane {

// Values and keywords are kept in order, so that equal materials compare equal however they were set up.

void Material::Set(PropertyId name, MaterialValue value) {
  const auto place = std::lower_bound(values.begin(), values.end(), name,
                                      [](const auto& entry, PropertyId id) { return entry.first < id; });
  if (place != values.end() && place->first == name) {
    place->second = std::move(value);
  } else {
    values.emplace(place, name, std::move(value));
  }
}

const MaterialValue* Material::Find(PropertyId name) const {
  for (const auto& [id, value] : values) {
    if (id == name) return &value;
  }
  return nullptr;
}

void Material::SetKeyword(PropertyId name, bool enabled) {
  const auto place = std::lower_bound(keywords.begin(), keywords.end(), name);
  const bool present = place != keywords.end() && *place == name;
  if (enabled && !present) keywords.insert(place, name);
  if (!enabled && present) keywords.erase(place);
}

}  // namespace Plotvane
