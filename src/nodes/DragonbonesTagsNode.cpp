#include "nodes/DragonbonesTagsNode.h"

#include <algorithm>

#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// The first character below a container.
DragonbonesNode* FindAnyDB(const TransformNode& container) {
  for (const auto& child : container.Children()) {
    if (auto* character = ExactCast<DragonbonesNode>(child.get())) return character;
    const auto* inner = dynamic_cast<const TransformNode*>(child.get());
    if (DragonbonesNode* found = inner ? FindAnyDB(*inner) : nullptr) return found;
  }
  return nullptr;
}

}  // namespace

void DragonbonesTagsNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.Legacy.DragonbonesTagsNode+Description",
                            {.createNode = [](auto& description, auto&) {
                              return std::make_unique<DragonbonesTagsNode>(description);
                            }});
}

DragonbonesTagsNode::DragonbonesTagsNode(const Description& description)
    : target(description.dragonbonesID),
      tags(Parse(description.tags)),
      ignoreSlots(description.ignoreSlots) {}

std::vector<DragonbonesTagsNode::Tag> DragonbonesTagsNode::Parse(std::string_view text) {
  std::vector<Tag> tags;
  std::string key = "tag";
  while (!text.empty()) {
    std::string_view value = text.substr(0, text.find(','));
    text.remove_prefix(std::min(value.size() + 1, text.size()));
    const std::size_t colon = value.find(':');
    if (value.empty() || colon == 0) continue;
    if (colon != std::string_view::npos) {
      key = value.substr(0, colon);
      value.remove_prefix(colon + 1);
    }
    auto tag = std::ranges::find(tags, key, &Tag::key);
    if (tag == tags.end()) tag = tags.insert(tag, {key, {}});
    if (!value.empty()) tag->values.emplace_back(value);
  }
  return tags;
}

DragonbonesNode* DragonbonesTagsNode::FindTarget() const {
  return target ? FindInSameObject<DragonbonesNode>(*this, *target) : FindAnyDB(parent->Root());
}

void DragonbonesTagsNode::SetActive(bool value) {
  Node::SetActive(value);
  DragonbonesNode* character = value ? FindTarget() : nullptr;
  const auto* slots = character ? character->GetSlotDisplays() : nullptr;
  if (!slots) return;
  for (const Skeletons::Slot& slot : *slots) {
    if (std::ranges::find(ignoreSlots, slot.name) != ignoreSlots.end()) continue;
    // The last key that fits the slot decides, and then the order of its displays.
    const auto tag = std::find_if(tags.rbegin(), tags.rend(),
                                  [&](const Tag& tag) { return slot.name.starts_with(tag.key); });
    if (tag == tags.rend()) continue;
    const auto display = std::ranges::find_if(slot.attachments, [&](const std::string& name) {
      return std::ranges::any_of(
          tag->values, [&](const std::string& value) { return name.find(value) != std::string::npos; });
    });
    character->SetSlotDisplay(slot.name, display == slot.attachments.end() ? "" : *display);
  }
}

}  // namespace Plotvane::Scene2DNodes
