#pragma once

#include <memory>

#include "engine/CommandTimeline.h"
#include "engine/Engine.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

class RenderTarget;
struct PlaybackSettings;

/// Implements the effects of commands. Each command of a state is passed to every module.
///
/// The timeline of a state shares ownership of the modules, so a module can outlive its registration.
class Engine::Module {
 public:
  virtual ~Module() = default;
  /// Called with false when `PauseEngine` stops the engine, and with true when the engine resumes.
  virtual void SetActive(bool /*active*/) {}
  /// Requests the resources that the commands need. Called before the timeline of a state is built.
  virtual void PrepareResources(const CommandList& /*commands*/, IResourceRequests& /*requests*/) {}
  /// Adds the effect of a command to the timeline. Returns whether the module handles this type of command.
  virtual bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) = 0;
  /// Called when the engine switches to a new state, again right before the state's first commands run, and
  /// whenever its timeline is replayed from the start.
  virtual void OnStateStart(CommandTimeline& /*timeline*/, const CommandList& /*commands*/,
                            IResources& /*resources*/) {}
  /// Called once per frame, after the timeline has advanced. `seconds` is 0 in the first frames after a jump.
  virtual void UpdateModule(CommandTimeline& /*timeline*/, float /*seconds*/) {}
};

// Optional interfaces for modules

class Engine::InputHandler {
 public:
  virtual ~InputHandler() = default;
  /// If any module returns true, taps are ignored.
  virtual bool IsBlockingInput() = 0;
  /// Handles a tap. The position is in pixels from the lower-left corner, or (-1, -1) for a tap simulated by
  /// `QueueTap`. Returns true if the module consumes the tap: other modules then don't receive it.
  virtual bool OnInput(int tapX, int tapY, int screenWidth, int screenHeight) = 0;
};

class Engine::VariablesListener {
 public:
  virtual ~VariablesListener() = default;
  virtual void OnVariablesChanged(const Variables& variables) = 0;
};

class Engine::Resettable {
 public:
  virtual ~Resettable() = default;
  /// Called before a state is loaded with `Engine::Load` and when the engine is reset.
  virtual void Reset() = 0;
};

class Engine::PlaybackSettingsListener {
 public:
  virtual ~PlaybackSettingsListener() = default;
  virtual void ApplyPlaybackSettings(const PlaybackSettings& settings) = 0;
};

/// Interface for modules that draw a part of the screen.
class Engine::View {
 public:
  virtual ~View() = default;
  virtual int GetDepth() = 0;
  virtual void RenderTo(const std::shared_ptr<RenderTarget>& target) = 0;
  virtual void SetVisible(bool visible) = 0;
};

class Engine::TextSettingsListener {
 public:
  virtual ~TextSettingsListener() = default;
  /// See `Engine::ApplyTextSettings`.
  virtual void ApplyTextSettings(bool isAutoModeOn, bool autoModeStopsOnTap,
                                 bool autoModeStaysOffAfterChoice) = 0;
};

/// Base class for the snapshots of `StateSaver` modules.
struct Engine::ModuleState {
  virtual ~ModuleState() = default;
};

class Engine::StateSaver {
 public:
  virtual ~StateSaver() = default;
  virtual std::unique_ptr<ModuleState> GetState() = 0;
  /// Restores a snapshot that `GetState` has returned. Must ignore snapshots of other types of modules.
  virtual void RestoreState(const ModuleState& state) = 0;
};

class Engine::ModuleCloner {
 public:
  virtual ~ModuleCloner() = default;
  virtual std::shared_ptr<Module> Clone() const = 0;
};

}  // namespace Plotvane
