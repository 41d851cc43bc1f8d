#pragma once

#include <map>
#include <string>

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {

/// Shows one of several nodes, selected by a variable of the object. Only the description has its own type:
/// the scene contains a plain `TransformNode` with the selected node as its child.
struct VariantsNode {
  struct Description : NodeDescription {
    /// Name of the variable that selects the node.
    std::string name;
    /// The node to show for each value of the variable. Nothing is shown for other values.
    std::map<std::string, NodeDescriptionPtr> values;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"name", &Description::name}, Field{"values", &Description::values});
  };

  static void Register(NodeRegistry& registry);
};

}  // namespace Plotvane::Scene2DNodes
