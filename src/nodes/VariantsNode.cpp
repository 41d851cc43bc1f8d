#include "nodes/VariantsNode.h"

#include <algorithm>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Null when the variable has no value or one that chooses nothing.
NodeDescriptionPtr Chosen(const VariantsNode::Description& description, const ObjectVariables& variables) {
  const auto variable = variables.find(description.name);
  if (variable == variables.end() || variable->second.empty()) return nullptr;
  const auto chosen = description.values.find(variable->second);
  return chosen == description.values.end() ? nullptr : chosen->second;
}

}  // namespace

void VariantsNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.VariantsNode+Description",
      {
          .createNode = [](auto&, auto&) { return std::make_unique<TransformNode>(); },
          .getChildDescriptions = [](auto& description, auto& variables) -> NodeDescriptions {
            return {Chosen(description, variables)};
          },
          .update =
              [](auto& old, auto& now, Node* node, auto& factories) {
                const auto isSame = [&](const auto& a, const auto& b) {
                  return a.first == b.first && factories.UpdateChild(a.second, b.second, node);
                };
                return old.name == now.name && std::ranges::equal(old.values, now.values, isSame);
              },
      });
}

}  // namespace Plotvane::Scene2DNodes
