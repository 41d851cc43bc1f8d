#pragma once

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

class SpineNode;

/// Puts other clothes on a character of the same object whenever that is built or brought in line.
class SpineSkinNode : public Node {
 public:
  struct Description : NodeDescription {
    std::string spineID, skin;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"spineID", &Description::spineID}, Field{"skin", &Description::skin});
    }
  };

  static void Register(NodeRegistry& registry);

  explicit SpineSkinNode(const Description& description) : description(description) {}

  void SetActive(bool value) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
