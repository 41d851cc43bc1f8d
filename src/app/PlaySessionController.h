#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "app/GameService.h"
#include "app/LocalSaveStore.h"
#include "app/MenuController.h"
#include "app/Stage.h"

namespace Plotvane {

/// Connects the running story to the rest of the application. Saves the player's position, sells premium
/// options, and starts the next chapter. Listens to the story's `Content` module and to the game UI.
class PlaySessionController : private Content::IListener, private GameUIPresenter::IListener {
 public:
  struct Environment {
    Stage& stage;
    GameService& service;
    MenuController& menu;
    LoadingUI& loadingUI;
    LocalSaveStore& saves;
    AnalyticsService& analytics;
  };
  explicit PlaySessionController(Environment environment);
  ~PlaySessionController() override;

  // Callbacks, to be set before the first chapter starts.

  std::function<void()> uploadSave;
  /// Downloads the next chapter's files. Returns false if the chapter can't be started.
  std::function<Task<bool>()> downloadNextChapter;
  /// Starts the chapter of the save on this device. Called after that save was replaced.
  std::function<void()> playFromSave;
  std::function<void(const GameService::UserStatus&)> applyUserStatus;
  std::function<Task<>(std::string message)> showError;

  /// Sets the story's language, such as "日本語".
  void SetLanguage(const std::string& language) { environment.stage.SetStoryLanguage(language); }
  /// Whether the story's texts use Japanese line breaking.
  bool IsJapaneseMode() const { return environment.stage.presenter->IsJapaneseMode(); }

  /// Sets the current story, and hides the balances and the menu buttons. Call this before a chapter starts.
  void Init(std::shared_ptr<const Drama::DramaData> newStory);
  /// Makes the next chapter the current one without playing it.
  Task<> AdvanceSaveToNextChapter();
  /// Stops the chapter, including its dialogs and any request in progress.
  void Close();

 private:
  // Implementation of Content::IListener

  void OnInput(const Engine::JumpTarget& nextCommandId) override;
  bool OnChoice(const std::string& commandId, const std::string& nextCommandId,
                const std::string& productId) override;
  void OnContinueAfterYesNoDialog(const std::string& nextCommandId) override {
    SaveAndUploadPosition(nextCommandId);
  }
  void OnChapterEnd(const std::string& endCommandId) override;
  void OnJumpToChapter(const std::string& jumpCommandId, const std::string& nextChapterId) override;
  void OnPause(bool paused) override;
  /// Shows the menu buttons: if the story is stuck, the menu is the only way out.
  void OnTapIgnored() override {
    wasTapIgnored = true;
    UpdateMenuButtons();
  }

  // Implementation of GameUIPresenter::IListener

  int GetPremiumPrice(const std::string& productId) override;
  void BuyPremium(const std::string& productId, std::function<void()> onBought) override;
  std::string GetBacklogText() override;
  void OnTextBoxVisible(bool isNowVisible) override {
    textBoxVisible = isNowVisible;
    UpdateMenuButtonsAfterUIChange();
  }
  void OnChoicesVisible(bool isNowVisible) override {
    choicesVisible = isNowVisible;
    UpdateMenuButtonsAfterUIChange();
  }
  void OnBacklogVisible(bool isNowVisible) override {
    backlogVisible = isNowVisible;
    UpdateMenuButtonsAfterUIChange();
  }
  void OnQuickTimeGameVisible(bool isNowVisible) override {
    quickTimeVisible = isNowVisible;
    UpdateMenuButtonsAfterUIChange();
  }

  void HideHeadersAndMenuButtons();
  /// Called when a part of the game UI, such as the text box, was shown or hidden.
  void UpdateMenuButtonsAfterUIChange();
  /// Shows or hides the menu buttons at the end of a chapter, while the player decides how to continue.
  void SetMenuButtonsVisibleAtChapterEnd(bool visible) {
    chapterEndVisible = visible;
    UpdateMenuButtonsAfterUIChange();
  }
  /// Shows the menu buttons while the player reads or chooses, but not during a quick-time event.
  void UpdateMenuButtons();

  /// Saves the player's position on this device. `resumeTarget`: the command at which the story resumes.
  /// `delayWrite`: whether to debounce the write.
  void SavePosition(const Engine::JumpTarget& resumeTarget, bool delayWrite);
  /// Like `SavePosition`, but without a delay, and also uploads the save to the server.
  void SaveAndUploadPosition(const Engine::JumpTarget& nextTarget);
  /// Shows an error once per session: while the disk is full, every save fails.
  void ShowSaveFailureOnce();

  /// Returns the premium option with this id if the player must pay for it first. Returns nothing if the
  /// option is free or already bought.
  std::optional<GameService::LocalProduct> FindPremiumOptionToBuy(const std::string& productId) const;
  Task<> BuyPremiumOption(std::string productId, std::function<void()> onBought);
  Task<bool> PayForPremiumOption(GameService::LocalProduct option);
  /// If the response to a payment was lost, finds out whether it was processed. Shows an error and returns
  /// false if that fails.
  Task<bool> TryResolvePendingPayment();
  /// Shows an error message, unless the player has already seen one about this failure.
  Task<> ShowFailure(Failure failure);

  // Functions that end, restart and change chapters (ChapterEnds.cpp)

  Task<> HandleChapterEnd();
  Task<std::optional<GameService::ChapterBonus>> ReportChapterEnd();
  Task<> ShowChapterBonus(GameService::ChapterBonus bonus);
  void ShowChapterEndMenu();
  void ShowEpisodeEndMenu(bool isLastEpisode);
  void OpenOtherAppsPage(const char* analyticsLinkName);

  /// Whether this device has a save. There may be none until the player chooses an episode.
  bool HasSave() const { return environment.saves.GetSaveData().has_value(); }
  Task<> PlayNextChapter();
  Task<> RestartChapter(std::string confirmationTextKey);
  Task<> RestartEpisode();
  int ChapterRestartTicketPrice() const;
  Task<> FetchNewSaveAndPlay(Task<Result<GameService::NewSave>> newSaveRequest);

  Task<> JumpToChapter(std::string chapterId);
  Task<> ResetProgress();
  Task<> PlayFromNewSaveOrShowError(Result<GameService::NewSave> newSave);
  Task<bool> ReplaceLocalSaveOrShowError(Result<GameService::NewSave> newSave);

  /// Starts a purchase or a chapter change. Doesn't stop the previous one; `Close` stops only the latest.
  void StartTask(Task<> task) { currentTask = environment.stage.scheduler.Start(std::move(task)); }

  const Environment environment;
  std::shared_ptr<const Drama::DramaData> story;
  bool textBoxVisible = false, choicesVisible = false, backlogVisible = false, chapterEndVisible = false,
       quickTimeVisible = false;
  /// Whether the last tap had no effect. Reset when a part of the game UI is shown or hidden.
  bool wasTapIgnored = false;
  bool hasShownSaveFailure = false;
  /// The running purchase or chapter change.
  Scheduler::Handle currentTask;
};

}  // namespace Plotvane
