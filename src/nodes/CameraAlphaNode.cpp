#include "nodes/CameraAlphaNode.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Scene2DNodes {

void CameraAlphaNode::Register(NodeKinds& kinds) {
  kinds.Add<Description>("Plotvane.Player.Scene2DNodes.Legacy.CameraAlphaNode+Description",
                         {.createNode = [](auto& description, auto&) {
                           return std::make_unique<CameraAlphaNode>(description);
                         }});
}

void CameraAlphaNode::SetActive(bool value) {
  Node::SetActive(value);
  FindPictures();
}

void CameraAlphaNode::SetVariables(const ObjectVariables&) {
  FindPictures();
}

void CameraAlphaNode::Update(float) {
  const float range = description.scaleTo - description.scaleFrom;
  float way = (parent->Camera()->Zoom() - description.scaleFrom) / range;
  // A range of no width, with the camera right on it, is passed already.
  way = std::isnan(way) ? 1 : std::clamp(way, 0.0F, 1.0F);
  const float alpha = std::lerp(description.scaleAlphaFrom, description.scaleAlphaTo, way);
  constexpr PropertyId color = "_Color";
  for (const auto& pointer : pictures) {
    ImageNode* picture = pointer.Get();
    if (!picture) continue;
    for (Material& material : *picture->Materials()) {
      const auto* before = std::get_if<Vec4>(material.Find(color));
      const Vec4 now = before ? *before : Vec4{1, 1, 1, 1};
      material.Set(color, Vec4{now.x, now.y, now.z, alpha});
    }
  }
}

void CameraAlphaNode::FindPictures() {
  pictures.clear();
  const auto add = [&](Node* node) {
    if (auto* picture = As<ImageNode>(node)) pictures.emplace_back(picture);
  };
  for (const std::string& id : description.targets) {
    Node* node = parent->Root().FindNode(id);
    add(node);
    if (const auto* container = dynamic_cast<TransformNode*>(node)) {
      for (const auto& child : container->Children()) add(child.get());
    }
  }
  Update(0);
}

}  // namespace Plotvane::Scene2DNodes
