#pragma once

#include <map>
#include <string>

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {

/// A container that shows the one of its nodes that a variable of the placed
/// object chooses.
struct VariantsNode {
  struct Description : NodeDescription {
    /// Of the variable.
    std::string name;
    /// What to show for each of its values.
    std::map<std::string, NodeDescriptionPtr> values;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"name", &Description::name}, Field{"values", &Description::values});
    }
  };

  static void Register(NodeRegistry& registry);
};

}  // namespace Plotvane::Scene2DNodes
