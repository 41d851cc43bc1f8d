#pragma once

#include <string_view>
#include <typeinfo>

#include "scene/TransformNode.h"

namespace Plotvane {

/// Returns null unless the node is exactly of type `Kind`, not of a derived type.
template <class Kind>
Kind* ExactCast(Node* node) {
  return node && typeid(*node) == typeid(Kind) ? static_cast<Kind*>(node) : nullptr;
}

/// Finds another node of the scene object to which `from` belongs. Returns null if there is no node of type
/// `Kind` with that id. Don't store the result: nodes can be created later than those that refer to them, and
/// can be replaced.
template <class Kind>
Kind* FindInSameObject(const Node& from, std::string_view id) {
  return ExactCast<Kind>(from.parent->Root().FindNode(id));
}

}  // namespace Plotvane
