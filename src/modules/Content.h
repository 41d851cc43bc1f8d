#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "engine/CommandEffects.h"
#include "engine/Module.h"
#include "modules/AutoMode.h"
#include "story/commands/UI.h"

namespace Plotvane {

/// Implements everything that the player reads and responds to: texts, choices, pop-ups and the ends of
/// chapters. Also handles taps and auto mode, and pauses the story while the player has hidden the text box.
///
/// Tap handling and the per-frame update are in ContentTaps.cpp.
class Content : public Engine::Module,
                public Engine::ModuleCloner,
                public Engine::View,
                public Engine::PlaybackSettingsListener,
                public Engine::TextSettingsListener,
                public Engine::VariablesListener,
                public Engine::InputHandler {
 public:
  class IUiHost;
  class IListener;
  using Action = std::function<void()>;

  explicit Content(Engine& engine);

  /// Sets the UI and hides its text box and ready icon. Without a UI (null), the commands have no effect.
  void SetUiHost(IUiHost* host);
  /// Sets the listener that saves the player's progress. It may be null.
  void SetListener(IListener* newListener);

  /// In auto mode, the story advances without taps.
  void SetAutoMode(bool on);
  bool IsAutoModeOn() const { return autoMode.IsEnabled(); }
  /// Whether the text is complete and the story needs a tap or a choice to continue.
  bool IsWaitingForPlayer() const { return isReadyIconVisible; }
  /// Whether a tap anywhere continues the story.
  bool IsWaitingForTap() const { return waitTarget && waitSegment == engine.Timeline().CurrentSegment(); }
  /// Whether the player has hidden the text box to look at the scene. The story is paused until the next tap.
  bool IsPausedByPlayer() const { return isPausedByPlayer; }
  /// Hides the text box and stops the story until the next tap, unless it is already stopped.
  void PauseIfRunning();

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;
  std::shared_ptr<Engine::Module> Clone() const override;

  int GetDepth() override;
  void RenderTo(const std::shared_ptr<RenderTarget>& target) override;
  void SetVisible(bool visible) override;

  void ApplyPlaybackSettings(const PlaybackSettings& settings) override;
  void ApplyTextSettings(bool isAutoModeOn, bool autoModeStopsOnTap,
                         bool autoModeStaysOffAfterChoice) override;
  void OnVariablesChanged(const Engine::Variables& variables) override;
  bool IsBlockingInput() override;
  bool OnInput(int tapX, int tapY, int screenWidth, int screenHeight) override;

 private:
  /// A `Choice` command defines a single option. Consecutive `Choice` commands form one choice.
  using ChoiceOption = Commands::UI::Choice;

  void RegisterTextBoxCommands();
  void RegisterWaitCommands();
  void RegisterChapterEndCommands();

  // Functions that run story commands

  void ShowText(const Commands::UI::Text& text);
  bool HasTypingEffect(const Commands::UI::Text& text) const;
  void StartWait(const Commands::UI::WaitInput& wait);
  /// Shows an option if its condition is true.
  void AddChoiceOption(const ChoiceOption& option);
  /// Takes a copy, because removing the options destroys the original.
  void SelectChoiceOption(ChoiceOption option);
  void RemoveChoiceOptions();
  /// Called before the section of the story that contains the pop-up starts.
  void PreparePopup(CommandTimeline& timeline, const std::shared_ptr<Commands::UI::Popup>& popup);
  void AddPopupToTimeline(CommandTimeline& timeline, const std::shared_ptr<Commands::UI::Popup>& popup);
  /// When the player closes the pop-up, the story continues at the timeline entry `jumpTargetOnClose`.
  void ShowPopup(const Commands::UI::Popup& popup, const std::string& jumpTargetOnClose);
  void ShowYesNoDialog(const Commands::UI::PopupYesNo& question);
  void ContinueAfterYesNoAnswer(const Engine::JumpTarget& target);
  void CloseChoiceAndDialogs();
  /// Jumps to a command or state immediately or, if the engine isn't playing, as soon as it is.
  void RequestJump(const std::string& target);
  void PerformPendingJump();

  // Functions for player input and for the update in each frame

  /// Returns true if this consumes the player's tap.
  bool AdvanceStory();
  /// Returns true if this consumes the player's tap.
  bool ResumeAfterPause();
  /// Completes the running animations and the text. Returns false if they were already complete.
  bool FastForwardAnimationsAndText();
  void ContinueAfterWaitCommand();
  /// Whether options or a pop-up are open, or the jump that the player has chosen is still pending.
  bool IsDecisionPending() const;
  void SetPaused(bool paused);
  void UpdateTextBox();
  void UpdateReadyIcon(bool isWaitingForPlayer);
  void UpdateAutoMode(bool isWaitingForPlayer);

  void InterruptAutoMode();
  void ResumeAutoMode();

  Engine& engine;
  IUiHost* uiHost = nullptr;
  IListener* listener;
  CommandEffects effects;

  AutoMode autoMode;
  /// Player's setting: whether texts appear letter by letter.
  bool typingEnabled = true;
  /// Whether a text has started to appear letter by letter in this frame.
  bool hasJustStartedTyping = false;

  bool isPausedByPlayer = false;
  /// Whether the story currently shows a text. Also true while the player has hidden the text box.
  bool hasText = false;
  bool isTextBoxVisible = false;
  bool isReadyIconVisible = false;
  bool hasOptions = false;
  int openPopups = 0;
  /// The current text before its variables are replaced.
  std::optional<Commands::UI::Text> currentText;
  std::string shownSpeaker;
  std::string shownText;

  /// Id of the command or state at which a tap continues the story. No value if a tap can't continue it, for
  /// example because the player must choose an option or tap an object.
  std::optional<std::string> waitTarget;
  /// The timeline segment in which the story waits for the tap. A jump out of this segment ends the wait.
  std::size_t waitSegment = 0;
  /// Id of the command or state to jump to as soon as the engine is playing again.
  std::optional<std::string> pendingJumpTarget;
};

/// The UI that shows texts, choices and dialogs. It must call actions on the main thread, and only one action
/// per dialog.
class Content::IUiHost {
 public:
  using Action = Content::Action;

  virtual ~IUiHost() = default;
  virtual void SetTextBoxVisible(bool visible) = 0;
  /// Starts to show a text letter by letter. Variables in it have already been replaced with their values.
  virtual void SetText(const std::string& speaker, const std::string& text) = 0;
  virtual void SetBackgroundAlpha(float alpha) = 0;
  virtual void CompleteTyping() = 0;
  virtual bool IsTypingDone() = 0;
  virtual void SetAutoIcon(bool isAutoModeOn) = 0;
  /// Shows or hides the icon for "tap to continue".
  virtual void SetReadyIcon(bool isWaitingForPlayer) = 0;
  /// Removes all options.
  virtual void ClearQuestions() = 0;
  /// Adds an option to the current choice.
  virtual void AddQuestion(const std::string& optionText, const std::string& purchaseID, Action onChoice) = 0;
  /// Closes all dialogs without calling their actions.
  virtual void CloseDialogs() = 0;
  virtual void ShowMessage(const std::string& title, const std::string& text, Action onClose) = 0;
  virtual void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes,
                              Action onNo) = 0;
};

/// Receives notifications about the player's progress. All functions are optional.
class Content::IListener {
 public:
  virtual ~IListener() = default;
  /// Called when the player, or auto mode, continues after a wait. The story continues at `nextCommandId`.
  virtual void OnInput(const Engine::JumpTarget& /*nextCommandId*/) {}
  /// Called when the player selects an option. Return false to reject it: the choice then stays open.
  virtual bool OnChoice(const std::string& /*commandId*/, const std::string& /*nextCommandId*/,
                        const std::string& /*purchaseId*/) {
    return true;
  }
  /// Called when the player has answered a yes-no dialog of the story. The story continues at
  /// `nextCommandId`.
  virtual void OnContinueAfterYesNoDialog(const std::string& /*nextCommandId*/) {}
  virtual void OnChapterEnd(const std::string& /*endCommandId*/) {}
  virtual void OnJumpToChapter(const std::string& /*jumpCommandId*/, const std::string& /*nextChapterId*/) {}
  virtual void OnEpisodeEnd(const std::string& /*endCommandId*/) {}
  /// Called when the player pauses the story, which hides the text box, and when the story resumes.
  virtual void OnPause(bool /*paused*/) {}
  /// Called when a tap had no effect because there was nothing to continue or to choose.
  virtual void OnTapIgnored() {}
};

}  // namespace Plotvane
