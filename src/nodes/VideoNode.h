#pragma once

#include "nodes/VideoLoader.h"
#include "scene/NodeFactories.h"
#include "scene/VideoDescription.h"
#include "video/NativeVideoPlayer.h"

namespace Plotvane::Scene2DNodes {

/// A video in the scene. It plays while it is seen; the colours of its layer don't reach it.
class VideoNode : public Node {
 public:
  using Description = VideoDescription;

  static void Register(NodeRegistry& registry);

  VideoNode(Graphics& graphics, VideoPlayers& players, ResourceProvider& files,
            const Description& description);
  /// False when the video can't be played.
  bool Load(const VideoSource& source);

  void OnVisibilityChanged(bool visible) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 point) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  void OnVideoLoad();
  void LoadAnew();

  const Description description;
  Material material;
  /// Null until the first picture is there.
  TexturePtr picture;
  Rect place, window;
  ResourceProvider& files;
  bool isVisible = false, wasLoadedAnew = false;
  NativeVideoPlayer player;
  std::shared_ptr<char> life = std::make_shared<char>();
};

}  // namespace Plotvane::Scene2DNodes
