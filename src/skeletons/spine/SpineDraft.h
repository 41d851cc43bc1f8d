#pragma once

#include <map>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "skeletons/JsonHelpers.h"
#include "skeletons/Model.h"
#include "skeletons/spine/SpineAtlas.h"

namespace Plotvane::Skeletons {

/// The members of an object; none when it is absent.
inline const Json& Members(const Json& object, std::string_view name) {
  static const Json none = Json::object();
  const Json* member = Find(object, name);
  return member && member->is_object() ? *member : none;
}

/// Numbers of what names stand for. Of equal names the first counts.
using NameNumbers = std::unordered_map<std::string, int>;

/// Ends the reading when nothing bears the name.
inline int Find(const NameNumbers& numbers, const std::string& name) {
  const auto found = numbers.find(name);
  if (found == numbers.end()) throw FileFormatError("nothing is named \"" + name + "\"");
  return found->second;
}

/// A model while its file is read.
struct SpineDraft {
  const SpineAtlas& atlas;
  Model model;
  NameNumbers bones, slots, constraints, skins;
  /// For each slot, those of `Slot::attachments`.
  std::vector<NameNumbers> attachments;
  /// By skin, slot and name.
  std::map<std::tuple<int, int, int>, AttachmentPtr> worn;

  /// The number of the name among what the slot can show; new names join.
  int NameAttachment(int slot, const std::string& name) {
    std::vector<std::string>& names = model.slots[slot].attachments;
    const auto [entry, isNew] = attachments[slot].try_emplace(name, static_cast<int>(names.size()));
    if (isNew) names.push_back(name);
    return entry->second;
  }
};

/// "rrggbb" or "rrggbbaa".
Color ToColor(const std::string& text);
/// What a constraint that follows takes over, as constraints and their keys tell it.
ConstraintPose ReadMixes(const Json& constraint);

void ReadSkins(const Json& skins, SpineDraft& draft);
Animation ReadAnimation(const std::string& name, const Json& animation, SpineDraft& draft);

}  // namespace Plotvane::Skeletons
