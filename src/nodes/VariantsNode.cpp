#include "nodes/VariantsNode.h"

namespace Plotvane::Scene2DNodes {

NodeDescriptionPtr VariantsNode::Chosen(const Description& description, const ObjectVariables& variables) {
  const auto variable = variables.find(description.name);
  if (variable == variables.end() || variable->second.empty()) return nullptr;
  const auto chosen = description.values.find(variable->second);
  return chosen == description.values.end() ? nullptr : chosen->second;
}

}  // namespace Plotvane::Scene2DNodes
