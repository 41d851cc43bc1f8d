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

/// A text that stands in the scene: a sign, a letter, a name on a door. Its
/// size follows the view's height, not the design's.
class TextNode : public Node {
 public:
  /// Which point of the text stands at the origin of its container; the middle
  /// of the left edge for `Left`.
  enum class TextAlignment : std::int32_t { Left, Center, Right };

  struct Description : NodeDescription {
    std::string text;
    /// 16 takes about a twenty-fifth of the view's height.
    int fontSize = 16;
    float r = 0, g = 0, b = 0, a = 1;
    TextAlignment alignment = TextAlignment::Center;
    std::string layer;
    /// A variable of the placed object whose value takes the text's place.
    std::string variable;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"text", &Description::text}, Field{"fontSize", &Description::fontSize},
                     Field{"r", &Description::r}, Field{"g", &Description::g}, Field{"b", &Description::b},
                     Field{"a", &Description::a}, Field{"alignment", &Description::alignment},
                     Field{"layer", &Description::layer}, Field{"variable", &Description::variable});
    }
  };

  static void Register(NodeRegistry& registry);

  TextNode(const SceneServices& services, const Description& description);

  const std::string& Text() const { return text; }

  void ApplyLayerColor(const SceneLayer&, const Tint&) override;
  void SetVariables(const ObjectVariables&) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 point) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  void SetText(std::string newText);
  /// Where the text stands, in the units of its container.
  Rect Place() const;

  Graphics& graphics;
  const MemoryBudget memory;
  std::shared_ptr<const Font> font;
  Description description;
  std::string text;
  /// The text as a picture; null when there is nothing to see.
  TexturePtr picture;
  Material material;
};

constexpr auto NamesOf(TextNode::TextAlignment) {
  return std::to_array<std::string_view>({"Left", "Center", "Right"});
}

}  // namespace Plotvane::Scene2DNodes
