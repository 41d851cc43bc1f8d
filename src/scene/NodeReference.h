#pragma once

#include <memory>
#include <string>
#include <typeinfo>
#include <utility>

#include "scene/TransformNode.h"

namespace Plotvane {

/// Points to a node without keeping it alive: null once the node has gone.
template <class Kind>
class NodePointer {
 public:
  NodePointer() = default;
  explicit NodePointer(Kind* node) : node(node), life(node ? node->Life() : std::weak_ptr<const void>()) {}

  Kind* Get() const { return life.expired() ? nullptr : node; }

 private:
  Kind* node = nullptr;
  std::weak_ptr<const void> life;
};

/// The node itself when it is of exactly this kind, else null.
template <class Kind>
Kind* As(Node* node) {
  return node && typeid(*node) == typeid(Kind) ? static_cast<Kind*>(node) : nullptr;
}

/// Another node of the same placed object, on which a node acts. It is looked for by its id when it is needed
/// and again once it has gone, so it may be built later than the node that names it, and anew.
template <class Kind>
class NodeReference {
 public:
  explicit NodeReference(std::string id) : id(std::move(id)) {}

  /// Null while the object of the node `from` has no such node of this kind.
  Kind* Find(const Node& from) const {
    if (Kind* known = found.Get()) return known;
    found = NodePointer(As<Kind>(from.parent->Root().FindNode(id)));
    return found.Get();
  }

 private:
  std::string id;
  mutable NodePointer<Kind> found;
};

}  // namespace Plotvane
