#include "nodes/VariantsNode.h"

#include <algorithm>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Returns null if the variable isn't set or if there is no node for its value.
NodeDescriptionPtr FindSelectedNode(const VariantsNode::Description& description,
                                    const ObjectVariables& variables) {
  const auto variable = variables.find(description.name);
  if (variable == variables.end() || variable->second.empty()) return nullptr;
  const auto selected = description.values.find(variable->second);
  return selected == description.values.end() ? nullptr : selected->second;
}

NodeDescriptions GetChildDescriptions(const VariantsNode::Description& description,
                                      const ObjectVariables& variables) {
  return {FindSelectedNode(description, variables)};
}

/// Updates a node whose description has changed. The description has a child for each value of a variable.
/// Returns false if the node must be created again.
bool UpdateNode(const VariantsNode::Description& previous, const VariantsNode::Description& updated,
                Node* node, const NodeFactories& factories) {
  const auto updateVariant = [&](const auto& previousVariant, const auto& updatedVariant) {
    const auto& [previousValue, previousChild] = previousVariant;
    const auto& [updatedValue, updatedChild] = updatedVariant;
    return previousValue == updatedValue && factories.TryUpdateChild(previousChild, updatedChild, node);
  };
  return previous.name == updated.name && std::ranges::equal(previous.values, updated.values, updateVariant);
}

}  // namespace

void VariantsNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.VariantsNode+Description",
                            {.createNode = [](auto&, auto&) { return std::make_unique<TransformNode>(); },
                             .getChildDescriptions = GetChildDescriptions,
                             .update = UpdateNode});
}

}  // namespace Plotvane::Scene2DNodes
