#include "nodes/DragonbonesTagsNode.h"

#include <algorithm>
#include <ranges>

#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Returns the first `DragonbonesNode` in the tree below the container, or null.
DragonbonesNode* FindFirstCharacter(const TransformNode& container) {
  for (const auto& child : container.Children()) {
    if (auto* character = ExactCast<DragonbonesNode>(child.get())) return character;
    const auto* innerContainer = dynamic_cast<const TransformNode*>(child.get());
    if (!innerContainer) continue;
    if (DragonbonesNode* found = FindFirstCharacter(*innerContainer)) return found;
  }
  return nullptr;
}

/// Returns the slot's first display whose name contains one of the tag's values, or an empty string.
std::string FindDisplay(const Skeletons::Slot& slot, const DragonbonesTagsNode::Tag& tag) {
  for (const std::string& display : slot.attachments) {
    const auto isInName = [&](const std::string& value) { return display.find(value) != std::string::npos; };
    if (std::ranges::any_of(tag.values, isInName)) return display;
  }
  return {};
}

/// Returns the tag with this key. Adds it if there is none yet.
DragonbonesTagsNode::Tag& FindOrAddTag(std::vector<DragonbonesTagsNode::Tag>& tags, const std::string& key) {
  const auto found = std::ranges::find(tags, key, &DragonbonesTagsNode::Tag::key);
  if (found != tags.end()) return *found;
  return tags.emplace_back(DragonbonesTagsNode::Tag{.key = key, .values = {}});
}

}  // namespace

void DragonbonesTagsNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.Legacy.DragonbonesTagsNode+Description",
                            {.createNode = [](auto& description, auto&) {
                              return std::make_unique<DragonbonesTagsNode>(description);
                            }});
}

DragonbonesTagsNode::DragonbonesTagsNode(const Description& description)
    : dragonbonesID(description.dragonbonesID),
      tags(Parse(description.tags)),
      ignoreSlots(description.ignoreSlots) {}

// Parses the tags that select the look of a character. They are stored as comma-separated values, some of
// which begin with a key. Example: "hair:long,short,eyes:blue" gives the tags "hair" with the values "long"
// and "short", and "eyes" with the value "blue".
std::vector<DragonbonesTagsNode::Tag> DragonbonesTagsNode::Parse(std::string_view text) {
  std::vector<Tag> tags;
  std::string key = "tag";  // for values before the first key
  for (const auto part : std::views::split(text, ',')) {
    std::string_view value(part.begin(), part.end());
    const std::size_t colon = value.find(':');
    const bool hasEmptyKey = colon == 0;
    if (value.empty() || hasEmptyKey) continue;
    const bool hasKey = colon != std::string_view::npos;
    if (hasKey) {
      key = value.substr(0, colon);
      value = value.substr(colon + 1);
    }
    Tag& tag = FindOrAddTag(tags, key);
    // A tag may have no values, as in "hair:". All slots to which it applies are then hidden.
    if (!value.empty()) tag.values.emplace_back(value);
  }
  return tags;
}

DragonbonesNode* DragonbonesTagsNode::FindTaggedCharacter() const {
  return dragonbonesID ? FindInSameObject<DragonbonesNode>(*this, *dragonbonesID)
                       : FindFirstCharacter(parent->Root());
}

const DragonbonesTagsNode::Tag* DragonbonesTagsNode::FindTagForSlot(const std::string& slotName) const {
  // If several keys match, the last one wins.
  for (const Tag& tag : std::views::reverse(tags))
    if (slotName.starts_with(tag.key)) return &tag;
  return nullptr;
}

// Selects the look of a character by tags, each of which has a key and values. For example, the tag "eyes"
// with the value "blue" makes the slot "eyes_left", a replaceable part of the character, show its image
// "eyes_left_blue".
void DragonbonesTagsNode::SetActive(bool value) {
  Node::SetActive(value);
  if (!value) return;
  DragonbonesNode* const character = FindTaggedCharacter();
  const auto* slots = character ? character->GetSlotDisplays() : nullptr;
  if (!slots) return;
  for (const Skeletons::Slot& slot : *slots) {
    if (std::ranges::find(ignoreSlots, slot.name) != ignoreSlots.end()) continue;
    if (const Tag* tag = FindTagForSlot(slot.name))
      character->SetSlotDisplay(slot.name, FindDisplay(slot, *tag));
  }
}

}  // namespace Plotvane::Scene2DNodes
