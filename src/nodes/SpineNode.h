#pragma once

#include <string>

#include "scene/NodeFactories.h"
#include "skeletons/Tracks.h"
#include "skeletons/spine/SpineLoader.h"

namespace Plotvane::Scene2DNodes {

/// A character with skeletal animation, from a Spine skeleton file. Its animations don't depend on the
/// story's clock, so they also run while that clock is stopped at the beginning of a state.
class SpineNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Paths of the skeleton file and the atlas file.
    std::string path, atlasPath;
    std::string layer, skin, animation;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"path", &Description::path}, Field{"atlasPath", &Description::atlasPath},
                Field{"layer", &Description::layer}, Field{"skin", &Description::skin},
                Field{"animation", &Description::animation});
  };

  using SpineCharacter = Skeletons::SpineCharacter;

  static void Register(NodeRegistry& registry);

  SpineNode(const Engine& engine, std::shared_ptr<SpineCharacter> character);

  /// If the character doesn't have the skin, it keeps the current one and a message is logged.
  void SetSkin(const std::string& name);
  /// Plays an animation on a track. Animations on different tracks play at the same time. If `loop` is true
  /// and the animation is already playing on the track, it continues instead of restarting. `mixDuration`:
  /// duration of the crossfade from the previous animation on the track, in seconds.
  void PlayAnimation(const std::string& name, int track, float speed, float mixDuration, bool loop);

  void ApplyLayerColor(const SceneLayer&, const Tint&) override;
  /// With `PlayFromStart`, plays the animation in a loop. An empty name stops all animations.
  void Animate(const std::string& animation, float progress) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 worldPosition) override;
  void UpdateEffectiveVisibility(bool isVisible) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  /// Advances the animations, poses the skeleton and rebuilds the mesh.
  void Advance(float seconds);

  const Engine& engine;
  std::shared_ptr<SpineCharacter> character;
  Skeletons::Skeleton skeleton;
  Skeletons::Tracks tracks;
  Skeletons::SkeletonMesh mesh;
};

}  // namespace Plotvane::Scene2DNodes
