#include "nodes/VariantsNode.h"

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

void VariantsNode::Register(NodeKinds& kinds) {
  kinds.Add<Description>(
      "Plotvane.Player.Scene2DNodes.VariantsNode+Description",
      {
          .createNode = [](auto&, auto&) { return std::make_unique<TransformNode>(); },
          .getChildDescriptions = [](auto& description, auto& variables) -> NodeDescriptions {
            return {Chosen(description, variables)};
          },
      });
}

NodeDescriptionPtr VariantsNode::Chosen(const Description& description, const ObjectVariables& variables) {
  const auto variable = variables.find(description.name);
  if (variable == variables.end() || variable->second.empty()) return nullptr;
  const auto chosen = description.values.find(variable->second);
  return chosen == description.values.end() ? nullptr : chosen->second;
}

}  // namespace Plotvane::Scene2DNodes
