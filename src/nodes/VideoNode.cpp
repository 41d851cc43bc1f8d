#include "nodes/VideoNode.h"

#include <cmath>

namespace Plotvane::Scene2DNodes {
namespace {

/// Returns the area of a video's texture that can be shown. Video codecs pad frames to a multiple of 16
/// pixels. Without a margin at padded edges, texture filtering would blend in the padding.
Rect TextureAreaWithoutPadding(int width, int height) {
  constexpr int BlockSize = 16;
  constexpr float MarginPixels = 1.5F;
  const float right = width % BlockSize > 0 ? MarginPixels / static_cast<float>(width) : 0;
  const float bottom = height % BlockSize > 0 ? MarginPixels / static_cast<float>(height) : 0;
  return {0, bottom, 1 - right, 1 - bottom};
}

std::unique_ptr<Node> CreateNode(const VideoNode::Description& description, const NodeContext& context) {
  const SceneServices& services = context.services;
  const auto source = context.resources.Get<VideoSource>({description.path});
  if (!source || !services.videos) return nullptr;
  auto node =
      std::make_unique<VideoNode>(services.graphics, *services.videos, services.media.provider, description);
  if (!node->Load(*source)) return nullptr;
  return context.AssignLayerOrDiscardIfMissing(description.layer, std::move(node));
}

void RequestResources(const VideoNode::Description& description, IResourceRequests& requests,
                      const SceneServices& services) {
  if (!description.path.empty())
    requests.Request<VideoLoader>({description.path}, services.media, description.loop);
}

}  // namespace

void VideoNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.VideoNode+Description",
                            {.createNode = CreateNode, .requestResources = RequestResources});
}

// Prepares a video for drawing. Some videos store their alpha channel as a grayscale image: it takes up one
// half of each frame, and the colors take up the other half.
VideoNode::VideoNode(Graphics& graphics, VideoPlayers& players, ResourceProvider& files,
                     const Description& nodeDescription)
    : description(nodeDescription), material(graphics.FindShader("Picture")), files(files), player(players) {
  material.Set("_Color", Color{description.r, description.g, description.b, description.a});
  // "_AlphaOffset" contains the size of the color half (x, y) and the offset from there to the alpha half
  // (z, w), as fractions of the frame's size.
  using SeparateAlpha = Description::SeparateAlpha;
  if (description.separateAlpha == SeparateAlpha::AlphaOnRight) {
    material.SetKeyword("SEPARATE_ALPHA");
    material.Set("_AlphaOffset", Vec4{0.5F, 1, 0.5F, 0});
  } else if (description.separateAlpha == SeparateAlpha::AlphaOnBottom) {
    material.SetKeyword("SEPARATE_ALPHA");
    material.Set("_AlphaOffset", Vec4{1, 0.5F, 0, 0.5F});
  }
}

bool VideoNode::Load(const VideoSource& source) {
  const auto onLoaded = [this] { OnVideoLoad(); };
  return source.HasPath() ? player.Load(source.path, description.loop, onLoaded)
                          : player.LoadData(source.bytes, description.loop, onLoaded);
}

void VideoNode::OnVideoLoad() {
  texture = player.Texture();
  if (!texture) return ReloadFile();
  const int width = texture->Width(), height = texture->Height();
  area = ComputeVideoRect(static_cast<float>(width), static_cast<float>(height));
  textureArea = TextureAreaWithoutPadding(width, height);
}

// Downloads the video again, in case the cached file is corrupt. Only tries this once.
void VideoNode::ReloadFile() {
  if (wasReloaded) return;
  wasReloaded = true;
  files.ReloadData(description.path,
                   [this, weakToken = std::weak_ptr(aliveToken)](std::optional<Bytes> file) {
                     if (weakToken.expired() || !file) return;
                     player.LoadData(*file, description.loop, [this] { OnVideoLoad(); });
                     if (isVisible) player.Play();
                   });
}

// Returns the area of the video in the coordinates of its container. If the description's width is 0,
// computes it from the height and the video's aspect ratio, and centers the video at `x`. Handles a height of
// 0 in the same way.
Rect VideoNode::ComputeVideoRect(float videoWidth, float videoHeight) const {
  constexpr float ZeroTolerance = 0.01F;
  Rect result{description.x, description.y, description.w, description.h};
  if (std::abs(description.w) < ZeroTolerance) {
    result.width = description.h / videoHeight * videoWidth;
    result.x -= result.width / 2;
  }
  if (std::abs(description.h) < ZeroTolerance) {
    result.height = description.w / videoWidth * videoHeight;
    result.y -= result.height / 2;
  }
  return result;
}

void VideoNode::OnVisibilityChanged(bool visible) {
  isVisible = visible;
  if (isVisible) {
    player.Play();
  } else {
    player.Pause();
  }
}

std::optional<Rect> VideoNode::GetBounds() const {
  if (!texture) return {};
  return parent->LocalToWorld(*layer).TransformedBounds(area);
}

bool VideoNode::HitTest(Vec2 worldPosition) {
  const auto bounds = GetBounds();
  return bounds && bounds->Contains(worldPosition);
}

void VideoNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  if (!texture) return;
  if (description.separateAlpha == Description::SeparateAlpha::Interleaved) {
    const bool isOpaque = description.a >= 1;
    painter.DrawTexture(material, texture, toWorld, area, textureArea, {}, isOpaque);
  } else {
    painter.DrawQuad(material, texture, toWorld, area, textureArea);
  }
}

}  // namespace Plotvane::Scene2DNodes
