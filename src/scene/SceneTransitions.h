#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/Module.h"
#include "scene/Scene2D.h"

namespace Plotvane {

namespace Commands::SceneTransition {
struct TransitionCommand;
}

/// Engine module for transitions of the whole scene. A transition draws a snapshot of the previous scene over
/// the current one, and a shader removes the snapshot gradually.
class SceneTransitions : public Engine::Module, public Engine::Resettable {
 public:
  /// `media` loads the mask images.
  SceneTransitions(std::shared_ptr<Scene2D> scene, Media& media);

  /// Draws the snapshots of running transitions. `target` must already contain the current scene.
  void Draw(const RenderTargetPtr& target);

  /// The snapshot stays visible until all copies of its handle are destroyed.
  using SnapshotHandle = RenderTargetPtr;
  /// Shows a snapshot instead of the scene, to hide the loading of the next state. Returns null if the scene
  /// has no layout yet.
  [[nodiscard]] SnapshotHandle ShowSnapshot();

  void SetActive(bool active) override { isVisible = active; }
  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override { overlays.clear(); }
  void Reset() override { overlays.clear(); }

 private:
  /// The shader that fades out the snapshot of the previous scene, and its parameters. By default, a
  /// cross-fade.
  struct TransitionEffect {
    std::string shader = "SceneTransition/Blend";
    std::vector<std::pair<PropertyId, MaterialValue>> values;
    /// The shader's parameter for the progress of the transition.
    PropertyId progressProperty = "_k";
    /// Path of an image that the shader uses as its mask. Empty if it needs none.
    std::string mask;
  };
  /// A snapshot of the previous scene that is fading out.
  struct Overlay {
    Material material;
    RenderTargetPtr snapshot;
  };
  class TransitionPlayer;

  static std::optional<TransitionEffect> FindEffect(const Command& command);
  void AddTransition(CommandTimeline& timeline, const Commands::SceneTransition::TransitionCommand& command,
                     const TransitionEffect& effect, IResources& resources);
  static TransitionEffect ResolveEffectResources(TransitionEffect effect, IResources& resources);
  RenderTargetPtr TakeSnapshot() const;
  void DrawOverlay(const Overlay& overlay, const RenderTargetPtr& target) const;

  std::shared_ptr<Scene2D> scene;
  Graphics& graphics;
  Media& media;
  /// The running transitions, oldest first. The oldest snapshot is drawn on top: a newer one must not
  /// suddenly cover it.
  std::vector<std::shared_ptr<Overlay>> overlays;
  /// The snapshot that `ShowSnapshot` has returned, until its last handle is destroyed.
  std::weak_ptr<RenderTarget> shownSnapshot;
  bool isVisible = true;
};

}  // namespace Plotvane
