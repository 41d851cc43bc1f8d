#include "scene/SceneTransitions.h"

#include <algorithm>
#include <ranges>

#include "engine/Easing.h"
#include "media/TextureLoader.h"
#include "scene/SceneSnapshot.h"
#include "story/commands/SceneTransition.h"

namespace Plotvane {

using namespace Commands::SceneTransition;

void SceneTransitions::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  for (const CommandPtr& command : commands) {
    const auto* mask = dynamic_cast<const Mask*>(command.get());
    if (mask && !mask->maskTexture.empty()) requests.Request<TextureLoader>({mask->maskTexture}, media);
  }
}

/// One transition on its timeline. It touches only what it has put over the scene itself.
struct SceneTransitions::Run {
  SceneTransitions& transitions;
  Way way;
  std::weak_ptr<Overlay> shown;

  void Begin() {
    const auto overlay = std::make_shared<Overlay>();
    overlay->material = Material(transitions.graphics.FindShader(way.shader), BlendState::Premultiplied());
    for (const auto& [name, value] : way.values) overlay->material.Set(name, value);
    overlay->picture = transitions.TakePicture();
    overlay->material.Set("ratio", static_cast<float>(overlay->picture->Width()) /
                                       static_cast<float>(overlay->picture->Height()));
    transitions.overlays.push_back(overlay);
    shown = overlay;
  }

  void Step(float eased, bool ends) {
    const auto overlay = shown.lock();
    if (!overlay) return;
    overlay->material.Set(way.progress, std::clamp(eased, 0.0F, 1.0F));
    if (ends) std::erase(transitions.overlays, overlay);
  }
};

template <class Kind, class WayOf>
void SceneTransitions::On(WayOf wayOf) {
  effects.Place<Kind>(
      [this, wayOf](CommandTimeline& timeline, const std::shared_ptr<Kind>& command, IResources& resources) {
        const auto run = std::make_shared<Run>(*this, wayOf(*command, resources));
        timeline.AddEvent("", command->startTime, [run, &timeline](float) {
          // What a jump passes is over before anybody sees it.
          if (!timeline.IsPassing()) run->Begin();
        });
        timeline.AddLerp(command->id, command->startTime, command->time,
                         [run, easing = command->easing](float progress) {
                           run->Step(Ease(easing, progress), progress >= 1);
                         });
      });
}

SceneTransitions::SceneTransitions(std::shared_ptr<Scene2D> ofScene, Media& media)
    : scene(std::move(ofScene)), graphics(*media.graphics), media(media) {
  On<Blend>([](auto&, auto&) { return Way(); });
  On<Fade>([](auto& fade, auto&) {
    return Way{"SceneTransition/Fade", {{"_Color", Vec4{fade.r, fade.g, fade.b, 1}}}};
  });
  On<Mask>([](auto& mask, auto& resources) {
    const auto picture = resources.template Get<Texture>({mask.maskTexture});
    if (!picture) return Way();
    return Way{"SceneTransition/Mask", {{"_MaskTex", picture}, {"_Soft", mask.soft}}};
  });
  // These are named as in the public collection of transitions whose inputs they share.
  On<Commands::SceneTransition::Shader>([this](auto& shader, auto&) { return ByName(shader.name); });
  On<PageCurl>([this](auto&, auto&) { return ByName("GL-Transitions/InvertedPageCurl"); });
  On<WaterDrop>([this](auto&, auto&) { return ByName("GL-Transitions/WaterDrop"); });
  On<Zoom>([this](auto&, auto&) { return ByName("GL-Transitions/SimpleZoom"); });
}

SceneTransitions::Way SceneTransitions::ByName(const std::string& shader) const {
  return graphics.FindShader(shader) ? Way{shader, {}, "progress"} : Way();
}

RenderTargetPtr SceneTransitions::TakePicture() const {
  const Vec2 size = scene->ScreenSize();
  auto picture = SceneSnapshot::Create(graphics, static_cast<int>(size.x), static_cast<int>(size.y),
                                       {.forceCompact = true});
  scene->RenderTo(picture);
  return picture;
}

RenderTargetPtr SceneTransitions::Cover() {
  const RenderTargetPtr picture = TakePicture();
  cover = picture;
  return picture;
}

void SceneTransitions::Draw(const RenderTargetPtr& target) {
  if (isVisible) {
    for (const auto& overlay : std::views::reverse(overlays)) {
      Material material = overlay->material;
      // Some shaders change the new picture too.
      if (material.shader && material.shader->HasTexture("_ToTexture")) {
        const RenderTargetPtr live = graphics.TakeTarget(target->Width(), target->Height());
        graphics.Blit(target, live);
        material.Set("_ToTexture", live);
      }
      Painter(graphics, target, {}).Fill(material, overlay->picture);
    }
  }
  if (const auto picture = cover.lock()) graphics.Blit(picture, target);
}

}  // namespace Plotvane
