#pragma once

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

class SpineNode;

/// Sets the skin of a `SpineNode` in the same object, whenever the object is built or updated.
class SpineSkinNode : public Node {
 public:
  struct Description : NodeDescription {
    std::string spineID, skin;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"spineID", &Description::spineID}, Field{"skin", &Description::skin});
  };

  static void Register(NodeRegistry& registry);

  explicit SpineSkinNode(const Description& description) : description(description) {}

  void SetActive(bool value) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
