#pragma once

#include <compare>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "skeletons/JsonHelpers.h"
#include "skeletons/Model.h"
#include "skeletons/spine/SpineAtlas.h"

namespace Plotvane::Skeletons {

/// Returns the member `name` if it is a JSON object, otherwise an empty object.
inline const Json& Members(const Json& object, std::string_view name) {
  static const Json empty = Json::object();
  const Json* member = Find(object, name);
  return member && member->is_object() ? *member : empty;
}

/// Maps names to indices. If a name occurs several times, the first index is kept.
using NameIndices = std::unordered_map<std::string, int>;

/// Finds the index of a name. Throws a FileFormatError if the name is unknown.
inline int FindIndex(const NameIndices& indices, const std::string& name) {
  const auto found = indices.find(name);
  if (found == indices.end()) throw FileFormatError("unknown name \"" + name + "\"");
  return found->second;
}

/// A partially read model, with the indices of its parts by name. The file refers to bones, slots and other
/// parts by name, but the model by index.
struct SpineModelBuilder {
  /// Identifies an attachment by the indices of its skin, slot and name, like `Skin::Entry`.
  struct AttachmentKey {
    int skin = 0, slot = 0, nameIndex = 0;

    auto operator<=>(const AttachmentKey&) const = default;
  };

  const SpineAtlas& atlas;
  Model model;
  NameIndices bones, slots, skins;
  /// The names are prefixed with the kind of constraint, such as "ik", because constraints of different kinds
  /// can have the same name.
  NameIndices constraints;
  /// For each slot, the indices of the names in `Slot::attachments`.
  std::vector<NameIndices> attachmentNames;
  std::map<AttachmentKey, AttachmentPtr> attachments;

  /// Returns the index of the name in `Slot::attachments`. Adds it if the slot doesn't have it yet.
  int FindOrAddAttachmentName(int slot, const std::string& name) {
    std::vector<std::string>& names = model.slots[slot].attachments;
    const auto [entry, isNew] = attachmentNames[slot].try_emplace(name, static_cast<int>(names.size()));
    if (isNew) names.push_back(name);
    return entry->second;
  }
};

/// Reads a color in the form "rrggbb" or "rrggbbaa".
Color ToColor(const std::string& text);
/// Reads the blend weights of a transform or path constraint. `object`: the constraint or one of its
/// animation keys.
ConstraintPose ReadMixes(const Json& object);

void ReadSkins(const Json& skins, SpineModelBuilder& builder);
Animation ReadAnimation(const std::string& name, const Json& animation, SpineModelBuilder& builder);

}  // namespace Plotvane::Skeletons
