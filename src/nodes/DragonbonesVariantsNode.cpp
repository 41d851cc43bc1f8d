#include "nodes/DragonbonesVariantsNode.h"

#include <algorithm>

#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Returns the name of the first entry whose conditions are met, or null.
const std::string* FindMatchingName(const DragonbonesVariantsNode::Variants& variants,
                                    const ObjectVariables& variables) {
  for (const auto& [name, conditions] : variants)
    if (conditions.Check(variables)) return &name;
  return nullptr;
}

}  // namespace

void DragonbonesVariantsNode::Register(NodeRegistry& registry) {
  // In story files, a "+" precedes the name of a nested type.
  const std::string typeName = "Plotvane.Player.Scene2DNodes.DragonbonesVariantsNode";
  registry.types.Add<Condition>(typeName + "+Condition");
  registry.types.Add<Conditions>(typeName + "+Conditions");
  registry.Add<Description>(typeName + "+Description", {.createNode = [](auto& description, auto&) {
                              return std::make_unique<DragonbonesVariantsNode>(description);
                            }});
}

bool DragonbonesVariantsNode::Condition::Check(const ObjectVariables& variables) const {
  const auto variable = variables.find(name);
  const bool matches =
      variable != variables.end() && std::ranges::find(values, variable->second) != values.end();
  return matches != negative;
}

bool DragonbonesVariantsNode::Conditions::Check(const ObjectVariables& variables) const {
  return std::ranges::all_of(conditions,
                             [&](const Condition& condition) { return condition.Check(variables); });
}

// Selects the look and the animation of a character, depending on variables that the story sets. Each slot (a
// replaceable part of the character) that the description lists shows the first display whose conditions are
// met, or nothing if there is none.
void DragonbonesVariantsNode::SetVariables(const ObjectVariables& variables) {
  DragonbonesNode* const character = FindInSameObject<DragonbonesNode>(*this, description.dragonbonesID);
  if (!character) return;
  for (const auto& [slot, displays] : description.slots) {
    const std::string* display = FindMatchingName(displays, variables);
    character->SetSlotDisplay(slot, display ? *display : "");
  }
  if (const std::string* animation = FindMatchingName(description.animations, variables))
    character->Play(*animation);
}

}  // namespace Plotvane::Scene2DNodes
