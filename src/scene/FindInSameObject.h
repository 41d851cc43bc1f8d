#pragma once

#include <string_view>
#include <typeinfo>

#include "scene/TransformNode.h"

namespace Plotvane {

/// Casts a node to `NodeType`. Returns null if the node has any other type, even a derived one.
template <class NodeType>
NodeType* ExactCast(Node* node) {
  return node && typeid(*node) == typeid(NodeType) ? static_cast<NodeType*>(node) : nullptr;
}

/// Finds a node by its id in the scene object to which `from` belongs. Returns null if there is none or if it
/// isn't of type `NodeType`. Call this each time the node is needed instead of storing the pointer: the node
/// may not have been created yet, and may be replaced later.
template <class NodeType>
NodeType* FindInSameObject(const Node& from, std::string_view id) {
  return ExactCast<NodeType>(from.parent->Root().FindNode(id));
}

}  // namespace Plotvane
