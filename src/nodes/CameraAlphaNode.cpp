#include "nodes/CameraAlphaNode.h"

#include <algorithm>
#include <cmath>

#include "nodes/ImageNode.h"
#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Only pictures fade.
void Fade(Node* node, float alpha) {
  const auto* picture = ExactCast<ImageNode>(node);
  if (!picture) return;
  constexpr PropertyId color = "_Color";
  for (Material& material : *picture->Materials()) {
    const auto* before = std::get_if<Vec4>(material.Find(color));
    const Vec4 now = before ? *before : Vec4{1, 1, 1, 1};
    material.Set(color, Vec4{now.x, now.y, now.z, alpha});
  }
}

}  // namespace

void CameraAlphaNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.Legacy.CameraAlphaNode+Description",
                            {.createNode = [](auto& description, auto&) {
                              return std::make_unique<CameraAlphaNode>(description);
                            }});
}

void CameraAlphaNode::SetActive(bool value) {
  Node::SetActive(value);
  Update(0);
}

void CameraAlphaNode::Update(float) {
  const float range = description.scaleTo - description.scaleFrom;
  float way = (parent->Camera()->Zoom() - description.scaleFrom) / range;
  // A range of no width, with the camera right on it, is passed already.
  way = std::isnan(way) ? 1 : std::clamp(way, 0.0F, 1.0F);
  const float alpha = std::lerp(description.scaleAlphaFrom, description.scaleAlphaTo, way);
  for (const std::string& id : description.targets) {
    Node* node = parent->Root().FindNode(id);
    Fade(node, alpha);
    if (const auto* container = dynamic_cast<TransformNode*>(node)) {
      for (const auto& child : container->Children()) Fade(child.get(), alpha);
    }
  }
}

}  // namespace Plotvane::Scene2DNodes
