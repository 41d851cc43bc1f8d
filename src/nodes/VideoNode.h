#pragma once

#include "nodes/VideoLoader.h"
#include "scene/NodeFactories.h"
#include "scene/VideoDescription.h"
#include "video/NativeVideoPlayer.h"

namespace Plotvane::Scene2DNodes {

/// A video in the scene. It is paused while the node is hidden. The tint of its layer has no effect on it.
class VideoNode : public Node {
 public:
  using Description = VideoDescription;

  static void Register(NodeRegistry& registry);

  VideoNode(Graphics& graphics, VideoPlayers& players, ResourceProvider& files,
            const Description& description);
  /// Returns false if loading fails immediately.
  bool Load(const VideoSource& source);

  void OnVisibilityChanged(bool visible) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 worldPosition) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  /// Called when the first frame is decoded or the video has failed.
  void OnVideoLoad();
  void ReloadFile();
  Rect ComputeVideoRect(float videoWidth, float videoHeight) const;

  const Description description;
  Material material;
  /// Contains the current frame of the video. Null until the first one is decoded.
  TexturePtr texture;
  Rect area;
  /// The area of the texture that is shown.
  Rect textureArea;
  ResourceProvider& files;
  bool isVisible = false;
  bool wasReloaded = false;
  NativeVideoPlayer player;
  /// Callbacks hold a weak pointer to this token, so that they do nothing if the node has been destroyed.
  std::shared_ptr<char> aliveToken = std::make_shared<char>();
};

}  // namespace Plotvane::Scene2DNodes
