#include "nodes/CameraAlphaNode.h"

#include <algorithm>
#include <cmath>

#include "nodes/ImageNode.h"
#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Does nothing if the node isn't an image.
void SetAlpha(Node* node, float alpha) {
  const auto* image = ExactCast<ImageNode>(node);
  if (!image) return;
  constexpr PropertyId colorProperty = "_Color";
  for (Material& material : *image->GetMaterials()) {
    const auto* current = std::get_if<Vec4>(material.Find(colorProperty));
    const Vec4 color = current ? *current : Vec4{1, 1, 1, 1};
    material.Set(colorProperty, Vec4{color.x, color.y, color.z, alpha});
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

float CameraAlphaNode::AlphaAtZoom(float zoom) const {
  const float range = description.scaleTo - description.scaleFrom;
  const float fraction = (zoom - description.scaleFrom) / range;
  // The fraction is NaN if `scaleFrom`, `scaleTo` and the zoom are all equal. Use `scaleAlphaTo` then.
  const float clamped = std::isnan(fraction) ? 1 : std::clamp(fraction, 0.0F, 1.0F);
  return std::lerp(description.scaleAlphaFrom, description.scaleAlphaTo, clamped);
}

// Makes images more or less transparent, depending on the camera's zoom. A target is the id of an image or of
// a container. A container stands for all images that are its direct children.
void CameraAlphaNode::Update(float) {
  const float alpha = AlphaAtZoom(parent->FindCamera()->Zoom());
  for (const std::string& id : description.targets) {
    Node* const target = parent->Root().FindNode(id);
    SetAlpha(target, alpha);
    if (const auto* container = dynamic_cast<TransformNode*>(target)) {
      for (const auto& child : container->Children()) SetAlpha(child.get(), alpha);
    }
  }
}

}  // namespace Plotvane::Scene2DNodes
