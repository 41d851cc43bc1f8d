#include "scene/NodeFactories.h"

#include <exception>

#include "base/Log.h"

namespace Plotvane {
namespace {

std::unique_ptr<Node> CreateNode(const NodeFactory<NodeDescription>& factory,
                                 const NodeDescription& description, const TransformNode& parent,
                                 IResources& resources) {
  // One picture that can't be built must not cost the rest of the object.
  try {
    auto node = factory.createNode(description, parent, resources);
    if (node) node->id = description.id;
    return node;
  } catch (const std::exception& failure) {
    Log::Warning("Unable to build scene node " + description.id + ": " + failure.what());
    return nullptr;
  }
}

}  // namespace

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

Node* NodeFactories::CreateNodeTree(const NodeDescriptionPtr& description, const ObjectVariables& variables,
                                    TransformNode& parent, IResources& resources) const {
  const auto* factory = Find(description);
  if (!factory) return nullptr;
  Node* node = parent.FindChild(description->id);
  if (!node) {
    auto built = CreateNode(*factory, *description, parent, resources);
    if (!built) return nullptr;
    node = &parent.AddChild(std::move(built));
  }
  if (auto* container = dynamic_cast<TransformNode*>(node)) {
    std::vector<const Node*> named;
    if (factory->getChildDescriptions) {
      for (const auto& child : factory->getChildDescriptions(*description, variables)) {
        named.push_back(CreateNodeTree(child, variables, *container, resources));
      }
    }
    container->ShowOnly(named);
  }
  return node;
}

}  // namespace Plotvane
