#pragma once

#include <string>

#include "scene/NodeFactories.h"
#include "skeletons/Tracks.h"
#include "skeletons/spine/SpineLoader.h"

namespace Plotvane::Scene2DNodes {

/// A character with bones. It lives by the time of the screen, not by that of the story, which stands still
/// while a state begins.
class SpineNode : public Node {
 public:
  struct Description : NodeDescription {
    std::string path, atlasPath, layer, skin, animation;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"path", &Description::path}, Field{"atlasPath", &Description::atlasPath},
                     Field{"layer", &Description::layer}, Field{"skin", &Description::skin},
                     Field{"animation", &Description::animation});
    }
  };

  using SpineCharacter = Skeletons::SpineCharacter;

  static void Register(NodeRegistry& registry);

  SpineNode(const Engine& engine, std::shared_ptr<SpineCharacter> character);

  /// Puts on other clothes; those that the character doesn't have change nothing.
  void SetSkin(const std::string& name);
  /// Plays an animation on one of several tracks. One that loops there already goes on instead of starting
  /// anew.
  void PlayAnimation(const std::string& name, int track, float speed, float mix, bool loop);

  void ApplyLayerColor(const SceneLayer&, const Tint&) override;
  void Animate(const std::string& animation, float progress) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 point) override;
  void UpdateVisibility(bool isVisible) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  /// Poses the character as it is so many seconds later.
  void Advance(float seconds);

  const Engine& engine;
  std::shared_ptr<SpineCharacter> character;
  Skeletons::Skeleton skeleton;
  Skeletons::Tracks tracks;
  Skeletons::SkeletonMesh mesh;
};

}  // namespace Plotvane::Scene2DNodes
