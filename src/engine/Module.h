#pragma once

#include <memory>

#include "engine/CommandTimeline.h"
#include "engine/Engine.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

class RenderTarget;
struct PlaybackSettings;

/// Gives commands their effect. Every module is offered every command of a state.
///
/// Modules are shared, because the events that they put on a timeline may outlive their registration.
class Engine::Module {
 public:
  virtual ~Module() = default;
  virtual void SetActive(bool /*active*/) {}
  /// Asks for the files that the commands of the state need. Commands may hold empty entries.
  virtual void PrepareResources(const CommandList& /*commands*/, IResourceRequests& /*requests*/) {}
  /// Puts the effect of a command on the timeline. Whether the module knows the command.
  virtual bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) = 0;
  /// The state begins. Comes twice for every state, and again whenever its timeline is replayed.
  virtual void OnStateStart(CommandTimeline& /*timeline*/, const CommandList& /*commands*/,
                            IResources& /*resources*/) {}
  /// Once per frame, after the timeline has moved. `seconds` is story time: 0 in the frames after a jump.
  virtual void UpdateModule(CommandTimeline& /*timeline*/, float /*seconds*/) {}
};

// What a module may be besides.

class Engine::InputHandler {
 public:
  virtual ~InputHandler() = default;
  /// While any handler answers true, taps reach nobody.
  virtual bool IsBlockingInput() = 0;
  /// A tap, in pixels from the lower left corner; (-1, -1) when it comes from no pointer. True takes it.
  virtual bool OnInput(int x, int y, int screenWidth, int screenHeight) = 0;
};

class Engine::VariablesListener {
 public:
  virtual ~VariablesListener() = default;
  virtual void OnVariablesChanged(const Variables& variables) = 0;
};

/// Told before a position is loaded and when the engine is emptied.
class Engine::Resettable {
 public:
  virtual ~Resettable() = default;
  virtual void Reset() = 0;
};

class Engine::PlaybackSettingsListener {
 public:
  virtual ~PlaybackSettingsListener() = default;
  virtual void ApplyPlaybackSettings(const PlaybackSettings& settings) = 0;
};

class Engine::View {
 public:
  virtual ~View() = default;
  virtual int GetDepth() = 0;
  virtual void RenderTo(const std::shared_ptr<RenderTarget>& target) = 0;
  virtual void SetVisible(bool visible) = 0;
};

/// Keeps what the text box's buttons and the back key decide about auto mode.
class Engine::TextSettingsListener {
 public:
  virtual ~TextSettingsListener() = default;
  virtual void ApplyTextSettings(bool autoMode, bool stopAutoOnTap, bool keepAutoOffAfterChoice) = 0;
};

/// Each module that can be put back derives its snapshot from this.
struct Engine::ModuleState {
  virtual ~ModuleState() = default;
};

class Engine::StateSaver {
 public:
  virtual ~StateSaver() = default;
  virtual std::unique_ptr<ModuleState> GetState() = 0;
  /// Ignores the snapshot of another kind of module.
  virtual void RestoreState(const ModuleState& state) = 0;
};

class Engine::ModuleCloner {
 public:
  virtual ~ModuleCloner() = default;
  virtual std::shared_ptr<Module> Clone() const = 0;
};

}  // namespace Plotvane
