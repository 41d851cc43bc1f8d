#pragma once

#include <string_view>
#include <typeinfo>

#include "scene/TransformNode.h"

namespace Plotvane {

/// The node itself when it is of exactly this kind, else null.
template <class Kind>
Kind* As(Node* node) {
  return node && typeid(*node) == typeid(Kind) ? static_cast<Kind*>(node) : nullptr;
}

/// Another node of the same placed object, on which the node `from` acts; null while there is none of this
/// kind. It may be built later than the node that names it, and anew: nobody holds on to it.
template <class Kind>
Kind* FindOther(const Node& from, std::string_view id) {
  return As<Kind>(from.parent->Root().FindNode(id));
}

}  // namespace Plotvane
