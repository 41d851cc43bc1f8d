#pragma once

#include <string_view>
#include <typeinfo>

#include "scene/TransformNode.h"

namespace Plotvane {

/// Returns null unless the node is exactly of type `NodeType`, not of a derived type.
template <class NodeType>
NodeType* ExactCast(Node* node) {
  return node && typeid(*node) == typeid(NodeType) ? static_cast<NodeType*>(node) : nullptr;
}

/// Finds another node of the scene object to which `from` belongs. Returns null if there is no node of type
/// `NodeType` with that id. Don't store the result: nodes can be created later than those that refer to them,
/// and can be replaced.
template <class NodeType>
NodeType* FindInSameObject(const Node& from, std::string_view id) {
  return ExactCast<NodeType>(from.parent->Root().FindNode(id));
}

}  // namespace Plotvane
