#pragma once

#include <optional>
#include <string>

#include "engine/CommandEffects.h"
#include "engine/Module.h"
#include "media/Media.h"
#include "modules/QuickTimeGames.h"

namespace Plotvane {

/// Interrupts a story with small games whose outcome decides how it goes on.
class QuickTime : public Engine::Module {
 public:
  QuickTime(Engine& engine, Media& media);

  /// What a screen has to show; it moves on with every frame, also while the story is paused.
  const QuickTimeGame& CurrentGame() const { return currentGame; }

  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.Apply(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;

 private:
  Engine& engine;
  Media& media;
  CommandEffects effects;
  QuickTimeGame currentGame;
  std::optional<std::string> successTarget, failTarget;
};

}  // namespace Plotvane
