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

/// What the reader deals with: texts, waits, choices, pop-ups and the ends of chapters; taps, auto mode, and
/// the hold in which the text box is hidden to look at the scene.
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

  /// The screen that shows it all; without one the commands have no effect. Its text box and ready icon are
  /// hidden.
  void SetUiHost(IUiHost* host);
  /// Who keeps the reader's position; none hears nothing.
  void SetListener(IListener* newListener);

  void SetAutoMode(bool on);
  bool IsAutoMode() const { return autoMode.IsOn(); }
  /// Whether the text is complete and the story needs a tap or a choice to continue.
  bool IsWaitingForPlayer() const { return readyIconShown; }
  /// Whether a tap anywhere continues the story.
  bool IsWaitingForTap() const { return waitTarget && waitSegment == engine.Timeline().CurrentSegment(); }
  /// Whether the player has hidden the text box to look at the scene. The story is paused until the next tap.
  bool IsPausedByPlayer() const { return held; }
  /// Hides the text box and stops the story until the next tap.
  void PauseIfRunning();

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;
  std::shared_ptr<Engine::Module> Clone() const override;

  int GetDepth() override;
  void RenderTo(const std::shared_ptr<RenderTarget>& target) override;
  void SetVisible(bool visible) override;

  void ApplyPlaybackSettings(const PlaybackSettings& settings) override;
  void ApplyTextSettings(bool isOn, bool stopAutoOnTap, bool keepAutoOffAfterChoice) override;
  void OnVariablesChanged(const Engine::Variables& variables) override;
  bool IsBlockingInput() override;
  bool OnInput(int x, int y, int screenWidth, int screenHeight) override;

 private:
  /// What a tap does: completes the text, then passes the wait. Whether it did anything.
  bool Advance();
  void ShowText(const Commands::UI::Text& text);
  void OfferChoice(const Commands::UI::Choice& choice);
  void PlacePopup(CommandTimeline& timeline, const std::shared_ptr<Commands::UI::Popup>& popup);
  void SelectChoice(const Commands::UI::Choice& choice);
  void ShowPopup(const Commands::UI::Popup& popup, const std::string& afterPopup);
  void ShowYesNo(const Commands::UI::PopupYesNo& popup);
  /// Jumps there, or does so as soon as the engine plays again.
  void ContinueAt(const std::string& target);
  bool IsAnswerDue() const;
  void InterruptAutoMode();
  void ContinueAutoMode();
  void SetPaused(bool paused);

  Engine& engine;
  IUiHost* uiHost = nullptr;
  IListener* listener;
  CommandEffects effects;

  AutoMode autoMode;
  bool typingEnabled = true;
  /// The text began to type out in this frame: a variable that changes with it must not complete it.
  bool typingBegins = false;

  bool held = false;
  bool textShown = false;
  bool textBoxVisible = false;
  bool readyIconShown = false;
  bool choicesShown = false;
  int openPopups = 0;
  /// As it stands in the story, with variables.
  std::optional<Commands::UI::Text> currentText;
  std::string shownSpeaker;
  std::string shownText;

  /// Where the wait leads that the story has reached. One that leads nowhere is never passed.
  std::optional<std::string> waitTarget;
  /// Whoever leaves it by a touch or an answer has left the wait, too.
  std::size_t waitSegment = 0;
  /// Where an answer leads that was given while the engine did not play.
  std::optional<std::string> pendingTarget;
};

/// The story screen as this module drives it. Answers come back through the actions, once each, on the main
/// thread.
class Content::IUiHost {
 public:
  using Action = Content::Action;

  virtual ~IUiHost() = default;
  virtual void SetTextBoxVisible(bool visible) = 0;
  /// Begins to type the text out; variables are filled in already.
  virtual void SetText(const std::string& speaker, const std::string& text) = 0;
  virtual void SetBackgroundAlpha(float alpha) = 0;
  virtual void CompleteTyping() = 0;
  virtual bool IsTypingDone() = 0;
  virtual void SetAutoIcon(bool on) = 0;
  /// The mark that a tap leads on.
  virtual void SetReadyIcon(bool visible) = 0;
  virtual void ClearQuestions() = 0;
  /// Adds an option to those shown.
  virtual void AddQuestion(const std::string& text, const std::string& purchaseID, Action onChoice) = 0;
  /// Closes all dialogs without an answer: their actions must not run.
  virtual void CloseDialogs() = 0;
  virtual void ShowMessage(const std::string& title, const std::string& text, Action onClose) = 0;
  virtual void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes,
                              Action onNo) = 0;
};

/// Hears how far the reader has come. Who listens names only what it needs.
class Content::IListener {
 public:
  virtual ~IListener() = default;
  /// A wait is passed; the story goes on at `nextCommandId`.
  virtual void OnInput(const Engine::Target& /*nextCommandId*/) {}
  /// An option was picked. False refuses it.
  virtual bool OnChoice(const std::string& /*commandId*/, const std::string& /*nextCommandId*/,
                        const std::string& /*purchaseId*/) {
    return true;
  }
  /// The player has answered a yes-no dialog of the story, which continues at `nextCommandId`.
  virtual void OnYesNoAnswer(const std::string& /*nextCommandId*/) {}
  virtual void OnChapterEnd(const std::string& /*commandId*/) {}
  virtual void OnJumpToChapter(const std::string& /*commandId*/, const std::string& /*nextChapterId*/) {}
  virtual void OnEpisodeEnd(const std::string& /*commandId*/) {}
  /// The text box was hidden to look at the scene, or comes back.
  virtual void OnPause(bool /*paused*/) {}
  /// A tap had no effect, as there was nothing to continue or to choose.
  virtual void OnTapIgnored() {}
};

}  // namespace Plotvane
