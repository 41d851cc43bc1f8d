#include "scene/NodeFactories.h"

#include <exception>

#include "base/Log.h"

namespace Plotvane {

const NodeFactory<NodeDescription>* NodeFactories::Find(const NodeDescriptionPtr& description) const {
  if (!description) return nullptr;
  const NodeDescription& known = *description;
  const auto found = factories.find(typeid(known));
  return found == factories.end() ? nullptr : &found->second;
}

void NodeFactories::Visit(const NodeDescriptionPtr& description, const ObjectVariables& variables,
                          std::set<std::string>& ids, IResourceRequests* requests) const {
  const auto* factory = Find(description);
  if (!factory) return;
  ids.insert(description->id);
  if (requests && factory->requestResources) factory->requestResources(*description, *requests);
  if (!factory->getChildDescriptions) return;
  for (const auto& child : factory->getChildDescriptions(*description, variables)) {
    Visit(child, variables, ids, requests);
  }
}

void NodeFactories::CreateNodeTree(const NodeDescriptionPtr& description, const ObjectVariables& variables,
                                   TransformNode& parent, IResources& resources) const {
  const auto* factory = Find(description);
  if (!factory) return;
  // One picture that can't be built must not cost the rest of the object.
  try {
    Node* node = parent.FindChild(description->id);
    if (node) {
      node->SetActive(true);
    } else {
      auto built = factory->createNode(*description, parent, resources);
      if (!built) return;
      built->id = description->id;
      node = &parent.AddChild(std::move(built));
    }
    auto* container = dynamic_cast<TransformNode*>(node);
    if (!container) return;
    for (const auto& child : container->Children()) child->SetActive(false);
    if (!factory->getChildDescriptions) return;
    for (const auto& child : factory->getChildDescriptions(*description, variables)) {
      CreateNodeTree(child, variables, *container, resources);
    }
  } catch (const std::exception& failure) {
    Log::Warning("Unable to build scene node " + description->id + ": " + failure.what());
  }
}

}  // namespace Plotvane
