#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/Module.h"
#include "scene/SceneCommands.h"

namespace Plotvane {

/// Plays the scene of a story: pictures on layers that commands add, move and colour while a camera travels
/// over them. `CreateScene2D` in the nodes' folder makes one that knows every kind of node.
class Scene2D : public Engine::Module, public Engine::InputHandler, public Engine::View {
 public:
  Scene2D(Engine& engine, Graphics& graphics, Random& random, NodeFactories factories);

  /// Empties the scene and sets it up for another chapter.
  void SetLayout(const Drama::Scene2DData& layout) { scene->SetLayout(layout); }

  /// Draws the scene as it is now, in the shape of the target. It may be called from a timeline callback.
  void RenderTo(const RenderTargetPtr& target) override;

  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;

  bool IsBlockingInput() override { return false; }
  bool OnInput(int x, int y, int screenWidth, int screenHeight) override;

  int GetDepth() override { return 0; }
  void SetVisible(bool visible) override { isVisible = visible; }

 private:
  Engine& engine;
  Graphics& graphics;
  std::shared_ptr<Scene> scene;
  SceneCommands sceneCommands;
  bool isVisible = true;
};

}  // namespace Plotvane
