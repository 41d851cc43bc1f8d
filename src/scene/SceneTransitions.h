#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/CommandEffects.h"
#include "engine/Module.h"
#include "scene/Scene2D.h"

namespace Plotvane {

/// Changes the whole picture of a scene on a visible way: a picture of how the scene looked lies over it, and
/// a shader takes that away while the scene beneath goes on.
class SceneTransitions : public Engine::Module, public Engine::Resettable {
 public:
  /// `media` loads the masks.
  SceneTransitions(std::shared_ptr<Scene2D> scene, Media& media);

  /// Draws what is still to be seen of old pictures over the scene that the target holds.
  void Draw(const RenderTargetPtr& target);

  /// Shows a snapshot of the scene in place of the scene until the returned image is released. Hides the
  /// loading of the next state.
  RenderTargetPtr FreezeFrame();

  void SetActive(bool active) override { isVisible = active; }
  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.Apply(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override { overlays.clear(); }
  void Reset() override { overlays.clear(); }

 private:
  /// How a transition takes the old picture away.
  struct Way {
    std::string shader = "SceneTransition/Blend";
    std::vector<std::pair<PropertyId, MaterialValue>> values;
    /// What tells the shader how far the transition is.
    PropertyId progress = "_k";
    /// A picture file that the shader needs.
    std::string mask;
  };
  /// An old picture that is being taken away.
  struct Overlay {
    Material material;
    RenderTargetPtr picture;
  };
  struct Run;

  /// `wayOf` tells the way of a command.
  template <class Kind, class WayOf>
  void On(WayOf wayOf);
  RenderTargetPtr TakePicture() const;

  std::shared_ptr<Scene2D> scene;
  Graphics& graphics;
  Media& media;
  CommandEffects effects;
  /// Each knows the way of one kind of command.
  std::vector<std::function<std::optional<Way>(const Command&)>> ways;
  /// The oldest first. It lies over all others, so that none appears suddenly.
  std::vector<std::shared_ptr<Overlay>> overlays;
  std::weak_ptr<RenderTarget> cover;
  bool isVisible = true;
};

}  // namespace Plotvane
