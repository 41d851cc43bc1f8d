#pragma once

#include "engine/CommandEffects.h"
#include "engine/Module.h"
#include "media/Media.h"
#include "modules/QuickTimeGames.h"

namespace Plotvane {

/// Runs quick-time events: mini-games whose outcome determines how the story continues.
class QuickTimeEvents : public Engine::Module {
 public:
  QuickTimeEvents(Engine& engine, Media& media);

  /// The game that the UI has to show. It continues while the story's clock is paused.
  const QuickTimeGame& CurrentGame() const { return currentGame; }

  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.TryAddToTimeline(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;

 private:
  template <class GameCommand>
  void StartQuickTimeEvent(const GameCommand& command, QuickTimeGame game);
  template <class Game>
  void UpdateQuickTimeEvent(Game& game, float seconds, bool wasJustPressed);
  /// Ends the current quick-time event, and jumps to the command for success or failure.
  void FinishQuickTimeEvent(bool hasSucceeded);

  Engine& engine;
  Media& media;
  CommandEffects effects;
  QuickTimeGame currentGame;
  Engine::JumpTarget successTarget, failTarget;
};

}  // namespace Plotvane
