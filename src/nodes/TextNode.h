#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/text/Font.h"
#include "scene/Node.h"
#include "scene/SceneServices.h"
#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// A text in the scene: a sign, a letter, a name on a door. Its size is relative to the height of the view,
/// not to the design height of the scene.
class TextNode : public Node {
 public:
  /// Which point of the text is at the origin of its container: the middle of the left edge, the center, or
  /// the middle of the right edge.
  enum class TextAlignment : std::int32_t { Left, Center, Right };

  struct Description : NodeDescription {
    std::string text;
    /// Font size in points. A line of 16 points takes up about 1/25 of the view's height.
    int fontSize = 16;
    float r = 0, g = 0, b = 0, a = 1;
    TextAlignment alignment = TextAlignment::Center;
    std::string layer;
    /// Name of an object variable whose value replaces `text`. Empty for none.
    std::string variable;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"text", &Description::text}, Field{"fontSize", &Description::fontSize},
                Field{"r", &Description::r}, Field{"g", &Description::g}, Field{"b", &Description::b},
                Field{"a", &Description::a}, Field{"alignment", &Description::alignment},
                Field{"layer", &Description::layer}, Field{"variable", &Description::variable});
  };

  static void Register(NodeRegistry& registry);

  TextNode(const SceneServices& services, const Description& description);

  const std::string& Text() const { return text; }

  void ApplyLayerColor(const SceneLayer&, const Tint&) override;
  void SetVariables(const ObjectVariables&) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 worldPosition) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  void SetText(std::string newText);
  TexturePtr CreateTexture() const;
  /// The area that the text covers, in the coordinates of its container.
  Rect LocalBounds() const;
  /// The x coordinate of the left edge, which depends on the alignment.
  float LeftEdge(float textWidth) const;

  Graphics& graphics;
  const MemoryBudget imageMemory;
  std::shared_ptr<const Font> font;
  Description description;
  std::string text;
  /// Null if there is nothing to show.
  TexturePtr texture;
  Material material;
};

constexpr auto NamesOf(TextNode::TextAlignment) {
  return std::to_array<std::string_view>({"Left", "Center", "Right"});
}

}  // namespace Plotvane::Scene2DNodes
