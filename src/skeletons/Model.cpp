/*
 * Looks up parts of a model by name with a linear search that the four lookups share.
 */
#include "skeletons/Model.h"

#include <algorithm>

namespace Plotvane::Skeletons {
namespace {

// If several entries have the same name, the first one wins.
int FindByName(const auto& list, std::string_view name) {
  // The explicit return type avoids copying each name.
  const auto found =
      std::ranges::find(list, name, [](const auto& entry) -> const std::string& { return entry.name; });
  return found == list.end() ? -1 : static_cast<int>(found - list.begin());
}

}  // namespace

int Model::FindBone(std::string_view name) const {
  return FindByName(bones, name);
}

int Model::FindSlot(std::string_view name) const {
  return FindByName(slots, name);
}

int Model::FindSkin(std::string_view name) const {
  return FindByName(skins, name);
}

// The pointer refers into `animations`, so it is valid only while that vector exists unchanged.
const Animation* Model::FindAnimation(std::string_view name) const {
  const int found = FindByName(animations, name);
  return found < 0 ? nullptr : &animations[found];
}

}  // namespace Plotvane::Skeletons
