#include "nodes/SpineNode.h"

#include <utility>

#include "base/Log.h"
#include "engine/Engine.h"

namespace Plotvane::Scene2DNodes {

using Skeletons::SpineLoader;

namespace {

/// How many characters that were lately shown outlive a change of state, for the next one to need them.
constexpr int KeptCharacters = 3;

}  // namespace

void SpineNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.SpineNode+Description",
      {
          .createNode = [](auto& description, auto& context) -> std::unique_ptr<Node> {
            auto character =
                context.resources.template Get<SpineCharacter>({description.path, description.atlasPath});
            if (!character) return nullptr;
            auto node = std::make_unique<SpineNode>(context.services.engine, std::move(character));
            if (!description.skin.empty()) node->SetSkin(description.skin);
            node->Animate(description.animation, -1);
            return context.PutOnLayer(description.layer, std::move(node));
          },
          .requestResources =
              [](auto& description, auto& requests, auto& services) {
                requests.template SetCapacity<SpineLoader>(KeptCharacters);
                requests.template Request<SpineLoader>({description.path, description.atlasPath},
                                                       services.media);
              },
      });
}

SpineNode::SpineNode(const Engine& engine, std::shared_ptr<SpineCharacter> files)
    : engine(engine), character(std::move(files)), skeleton(character->model) {
  Advance(0);
}

void SpineNode::Advance(float seconds) {
  tracks.Advance(seconds, skeleton);
  mesh.Clear();
  mesh.Add(skeleton);
}

void SpineNode::SetSkin(const std::string& name) {
  const int skin = character->model->FindSkin(name);
  if (skin < 0) return Log::Info("Unable to set spine skin " + name + " The character has no such skin");
  skeleton.SetSkin(skin);
  skeleton.ResetSlots();
  skeleton.Update();
  Advance(0.001F);
}

void SpineNode::PlayAnimation(const std::string& name, int track, float speed, float mix, bool loop) {
  const Skeletons::Animation* animation = character->model->FindAnimation(name);
  if (!animation) return;
  if (track < 0)
    return Log::Info("Unable to set spine animation: There is no track " + std::to_string(track));
  Skeletons::TrackEntry* entry = tracks.Find(track);
  if (!loop || !entry || entry->animation != animation) entry = &tracks.Play(track, *animation, loop);
  entry->isLooping = loop;
  entry->timeScale = speed;
  entry->mixDuration = mix;
  Advance(0);
}

void SpineNode::Animate(const std::string& name, float progress) {
  if (name.empty()) return tracks.Clear();
  const Skeletons::Animation* animation = character->model->FindAnimation(name);
  if (!animation) return;
  if (progress < 0) {
    tracks.Play(0, *animation, true);
  } else {
    // A timed command comes in every frame and only moves the pose.
    Skeletons::TrackEntry* entry = tracks.Find(0);
    if (!entry || entry->animation != animation || entry->isLooping)
      entry = &tracks.Play(0, *animation, false);
    entry->timeScale = 0;
    entry->time = animation->duration * progress;
  }
  Advance(0);
}

void SpineNode::ApplyLayerColor(const SceneLayer&, const Tint& tint) {
  character->materials.SetTint({tint.color.r, tint.color.g, tint.color.b, 1}, tint.saturation);
}

std::optional<Rect> SpineNode::GetBounds() const {
  const std::optional<Rect> box = mesh.Bounds();
  return box ? std::optional(parent->ToWorld(*layer).Bounds(*box)) : std::nullopt;
}

bool SpineNode::HitTest(Vec2 point) {
  const std::optional<Rect> box = GetBounds();
  return box && box->Contains(point);
}

void SpineNode::UpdateVisibility(bool isVisible) {
  Node::UpdateVisibility(isVisible);
  if (isVisible) Advance(engine.Frame().seconds);
}

void SpineNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  mesh.Draw(painter, character->materials, toWorld);
}

}  // namespace Plotvane::Scene2DNodes
