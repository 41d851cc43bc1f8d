#include "nodes/VideoNode.h"

#include <cmath>
#include <utility>

namespace Plotvane::Scene2DNodes {
namespace {

/// The part of a frame that is sure to hold the picture. Decoders fill sides up to a multiple of 16, and what
/// they fill them with would shine in at the edge.
Rect Window(int width, int height) {
  const float right = width % 16 > 0 ? 1.5F / static_cast<float>(width) : 0;
  const float bottom = height % 16 > 0 ? 1.5F / static_cast<float>(height) : 0;
  return {0, bottom, 1 - right, 1 - bottom};
}

}  // namespace

void VideoNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.VideoNode+Description",
      {
          .createNode = [](auto& description, auto& context) -> std::unique_ptr<Node> {
            const auto source = context.resources.template Get<VideoSource>({description.path});
            if (!source || !context.services.videos) return nullptr;
            auto node = std::make_unique<VideoNode>(context.services.graphics, *context.services.videos,
                                                    context.services.media.provider, description);
            if (!node->Load(*source)) return nullptr;
            return context.PutOnLayer(description.layer, std::move(node));
          },
          .requestResources =
              [](auto& description, auto& requests, auto& services) {
                if (!description.path.empty())
                  requests.template Request<VideoLoader>({description.path}, services.media,
                                                         description.loop);
              },
      });
}

VideoNode::VideoNode(Graphics& graphics, VideoPlayers& players, ResourceProvider& files,
                     const Description& described)
    : description(described), material(graphics.FindShader("Picture")), files(files), player(players) {
  material.Set("_Color", Color{description.r, description.g, description.b, description.a});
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
  const auto onLoad = [this] { OnVideoLoad(); };
  return source.HasPath() ? player.Load(source.path, description.loop, onLoad)
                          : player.LoadData(source.bytes, description.loop, onLoad);
}

/// The copy that was kept on the disk may be a damaged one.
void VideoNode::LoadAnew() {
  if (std::exchange(wasLoadedAnew, true)) return;
  files.ReloadData(description.path, [this, alive = std::weak_ptr(life)](std::optional<Bytes> file) {
    if (alive.expired() || !file) return;
    player.LoadData(*file, description.loop, [this] { OnVideoLoad(); });
    if (isVisible) player.Play();
  });
}

void VideoNode::OnVideoLoad() {
  if (!player.Texture()) return LoadAnew();
  picture = player.Texture();
  const auto width = static_cast<float>(picture->Width()), height = static_cast<float>(picture->Height());
  constexpr float smallest = 0.01F;
  place = {description.x, description.y, description.w, description.h};
  if (std::abs(description.w) < smallest) {
    place.width = description.h / height * width;
    place.x -= place.width / 2;
  }
  if (std::abs(description.h) < smallest) {
    place.height = description.w / width * height;
    place.y -= place.height / 2;
  }
  window = Window(picture->Width(), picture->Height());
}

void VideoNode::OnVisibilityChanged(bool visible) {
  isVisible = visible;
  visible ? player.Play() : player.Pause();
}

std::optional<Rect> VideoNode::GetBounds() const {
  if (!picture) return {};
  return parent->ToWorld(*layer).Bounds(place);
}

bool VideoNode::HitTest(Vec2 point) {
  const auto bounds = GetBounds();
  return bounds && bounds->Contains(point);
}

void VideoNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  if (!picture) return;
  if (description.separateAlpha == Description::SeparateAlpha::Interleaved) {
    painter.DrawTexture(material, picture, toWorld, place, window, {}, description.a >= 1);
  } else {
    painter.DrawQuad(material, picture, toWorld, place, window);
  }
}

}  // namespace Plotvane::Scene2DNodes
