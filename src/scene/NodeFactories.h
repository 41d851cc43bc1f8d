#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "scene/TransformNode.h"
#include "story/LoadableResource.h"

namespace Plotvane {

using NodeDescriptions = std::vector<NodeDescriptionPtr>;

/// How the scene deals with a kind of node, known by the type of its description. Only `createNode` is
/// needed.
template <class Description>
struct NodeFactory {
  /// Builds the node that will stand in `parent`; null when it can't, as for a layer that the scene doesn't
  /// have.
  std::function<std::unique_ptr<Node>(const Description&, const TransformNode& parent, IResources&)>
      createNode;
  /// Asks for the files that the node shows.
  std::function<void(const Description&, IResourceRequests&)> requestResources;
  /// What stands in the node while the object has these variables.
  std::function<NodeDescriptions(const Description&, const ObjectVariables&)> getChildDescriptions;
};

/// Builds trees of nodes from descriptions. A description of a kind that was not registered shows nothing.
class NodeFactories {
 public:
  /// Serves descriptions of exactly this type, not those derived from it. The first registration stays.
  template <class Description>
  void Register(NodeFactory<Description> factory) {
    factories.try_emplace(typeid(Description), Untyped(factory.createNode), Untyped(factory.requestResources),
                          Untyped(factory.getChildDescriptions));
  }

  /// Goes through what an object with these variables is built from: adds the ids to `ids` and, when there
  /// are `requests`, asks for the files.
  void Visit(const NodeDescriptionPtr& description, const ObjectVariables& variables,
             std::set<std::string>& ids, IResourceRequests* requests) const;

  /// Builds what the description names under `parent`, or brings it in line with new variables. Nodes that
  /// are there already keep their state; those that are no longer named are hidden. Gives the topmost node,
  /// or null.
  Node* CreateNodeTree(const NodeDescriptionPtr& description, const ObjectVariables& variables,
                       TransformNode& parent, IResources& resources) const;

 private:
  template <class Description, class Result, class... Others>
  static std::function<Result(const NodeDescription&, Others...)> Untyped(
      std::function<Result(const Description&, Others...)> function) {
    if (!function) return {};
    return [function = std::move(function)](const NodeDescription& description, Others... others) {
      return function(static_cast<const Description&>(description), others...);
    };
  }
  const NodeFactory<NodeDescription>* Find(const NodeDescriptionPtr& description) const;

  std::unordered_map<std::type_index, NodeFactory<NodeDescription>> factories;
};

}  // namespace Plotvane
