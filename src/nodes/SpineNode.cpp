#include "nodes/SpineNode.h"

#include <utility>

#include "base/Log.h"
#include "engine/Engine.h"

namespace Plotvane::Scene2DNodes {

using Skeletons::SpineLoader;

namespace {

/// Maximum number of unused characters that stay in memory, in case a later state needs them again.
constexpr int MaxCachedCharacters = 3;

/// The track that `SpineNode::Animate` uses.
constexpr int MainTrack = 0;

/// Returns the main track's entry for an animation that doesn't loop. Starts the animation, unless it is
/// already playing.
Skeletons::TrackEntry& FindOrPlay(Skeletons::Tracks& tracks, const Skeletons::Animation& animation) {
  Skeletons::TrackEntry* entry = tracks.Find(MainTrack);
  const bool isPlaying = entry && entry->animation == &animation && !entry->isLooping;
  return isPlaying ? *entry : tracks.Play(MainTrack, animation, /*isLooping=*/false);
}

std::unique_ptr<Node> CreateNode(const SpineNode::Description& description, const NodeContext& context) {
  auto character =
      context.resources.Get<SpineNode::SpineCharacter>({description.path, description.atlasPath});
  if (!character) return nullptr;
  auto node = std::make_unique<SpineNode>(context.services.engine, std::move(character));
  if (!description.skin.empty()) node->SetSkin(description.skin);
  node->Play(description.animation);
  return context.AssignLayerOrDiscardIfMissing(description.layer, std::move(node));
}

void RequestResources(const SpineNode::Description& description, IResourceRequests& requests,
                      const SceneServices& services) {
  requests.SetCapacity<SpineLoader>(MaxCachedCharacters);
  requests.Request<SpineLoader>({description.path, description.atlasPath}, services.media);
}

}  // namespace

void SpineNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.SpineNode+Description",
                            {.createNode = CreateNode, .requestResources = RequestResources});
}

SpineNode::SpineNode(const Engine& engine, std::shared_ptr<SpineCharacter> loadedCharacter)
    : engine(engine), character(std::move(loadedCharacter)), skeleton(character->model) {
  Advance(0);
}

void SpineNode::Advance(float seconds) {
  tracks.Advance(seconds, skeleton);
  mesh.Clear();
  mesh.Add(skeleton);
}

void SpineNode::SetSkin(const std::string& name) {
  const int skin = character->model->FindSkin(name);
  if (skin < 0) return Log::Info("Unable to set spine skin " + name + " (the character has no such skin)");
  skeleton.SetSkin(skin);
  skeleton.ResetSlots();
  skeleton.Update();
  // `ResetSlots` also resets slots that an animation has changed, so apply the animations again. Advancing
  // them by 1 ms isn't noticeable.
  Advance(0.001F);
}

// Plays an animation of the character on a track. Animations on different tracks play at the same time.
// `mixDuration`: duration of the crossfade from the previous animation on the track, in seconds.
void SpineNode::PlayAnimation(const std::string& name, int track, float speed, float mixDuration, bool loop) {
  const Skeletons::Animation* animation = character->model->FindAnimation(name);
  if (!animation) return;
  if (track < 0)
    return Log::Info("Unable to set spine animation: there is no track " + std::to_string(track));
  // A looping animation that is already playing continues instead of restarting.
  Skeletons::TrackEntry* entry = tracks.Find(track);
  const bool canContinue = loop && entry && entry->animation == animation;
  if (!canContinue) entry = &tracks.Play(track, *animation, loop);
  entry->isLooping = loop;  // it may have been started without `loop`
  entry->timeScale = speed;
  entry->mixDuration = mixDuration;
  Advance(0);  // show the change immediately
}

// Plays an animation in a loop, or shows a single pose of it. An empty name stops all animations.
void SpineNode::Animate(const std::string& name, float progress) {
  if (name.empty()) return tracks.Clear();
  const Skeletons::Animation* animation = character->model->FindAnimation(name);
  if (!animation) return;
  const bool playsFromStart = progress < 0;
  if (playsFromStart) {
    tracks.Play(MainTrack, *animation, /*isLooping=*/true);
  } else {
    Skeletons::TrackEntry& entry = FindOrPlay(tracks, *animation);
    entry.timeScale = 0;  // pause the animation at this pose
    entry.time = animation->duration * progress;
  }
  Advance(0);  // show the change immediately
}

void SpineNode::ApplyLayerColor(const SceneLayer&, const Tint& tint) {
  character->materials.SetTint({tint.color.r, tint.color.g, tint.color.b, 1}, tint.saturation);
}

std::optional<Rect> SpineNode::GetBounds() const {
  const std::optional<Rect> bounds = mesh.Bounds();
  if (!bounds) return std::nullopt;
  return parent->LocalToWorld(*layer).TransformedBounds(*bounds);
}

bool SpineNode::HitTest(Vec2 worldPosition) {
  const std::optional<Rect> bounds = GetBounds();
  return bounds && bounds->Contains(worldPosition);
}

void SpineNode::UpdateEffectiveVisibility(bool isVisible) {
  Node::UpdateEffectiveVisibility(isVisible);
  if (isVisible) Advance(engine.CurrentInput().seconds);
}

void SpineNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  mesh.Draw(painter, character->materials, toWorld);
}

}  // namespace Plotvane::Scene2DNodes
