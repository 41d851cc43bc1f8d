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

/// Answers what a story reports and what its screen asks: keeps the reader's place, sells options, and leads
/// from chapter to chapter.
class PlaySessionController : private Content::IListener, private GameUIPresenter::IListener {
 public:
  struct Environment {
    Stage& stage;
    GameService& service;
    MenuController& menu;
    LoadingUI& loading;
    LocalSaveStore& saves;
    AnalyticsService& analytics;
  };
  explicit PlaySessionController(Environment environment);
  ~PlaySessionController() override;

  // What the application does for it.
  std::function<void()> uploadSave;
  /// Whether the chapter after the present one is there to be read.
  std::function<Task<bool>()> fetchNextChapter;
  std::function<void()> playFromSave;
  std::function<void(const GameService::UserStatus&)> applyUserStatus;
  std::function<Task<>(std::string message)> showError;

  /// The player's, by its title, as in "日本語".
  void SetLanguage(const std::string& title) { environment.stage.SetLanguage(title); }
  bool IsJapaneseMode() const { return environment.stage.presenter->IsJapaneseMode(); }

  /// A chapter of the story is about to play.
  void Init(std::shared_ptr<const Drama::DramaData> newDrama);
  /// Into the next chapter, before anything plays.
  Task<> GoOn();
  /// Nothing of the chapter stays: no dialog, no counter, no step that is under way.
  void Leave();

 private:
  void HideAll();
  void OnInput(const Engine::Target& nextCommandId) override;
  bool OnChoice(const std::string& commandId, const std::string& nextCommandId,
                const std::string& purchaseId) override;
  void OnAnswer(const std::string& nextCommandId) override { KeepDecision(nextCommandId); }
  void OnChapterEnd(const std::string& commandId) override;
  void OnJumpToChapter(const std::string& commandId, const std::string& nextChapterId) override;
  void OnPause(bool paused) override;
  /// The story may have come to a place without a way out: then the menu has one.
  void OnTapInVain() override { Show(tappedInVain, true); }

  int GetPremiumPrice(const std::string& purchaseId) override;
  void BuyPremium(const std::string& purchaseId, std::function<void()> onBought) override;
  std::string GetBacklogText() override;
  void OnTextBoxVisible(bool visible) override { Show(textBoxVisible, visible); }
  void OnChoicesVisible(bool visible) override { Show(choicesVisible, visible); }
  void OnBacklogVisible(bool visible) override { Show(backlogVisible, visible); }
  void OnQuickTimeVisible(bool visible) override { Show(quickTimeVisible, visible); }

  /// The buttons over the story are there while the reader has something to read or to decide, but
  /// no clock runs.
  void Show(bool& part, bool visible);
  /// Once: the disk may stay full for the whole evening.
  void TellThatNothingIsSaved();
  void Reach(const Engine::Target& position, bool delayed);
  void KeepDecision(const Engine::Target& next);
  /// None when the option is free or bought.
  std::optional<GameService::LocalProduct> Unpaid(const std::string& purchaseId) const;
  Task<> Buy(std::string purchaseId, std::function<void()> onBought);
  /// What the player can pay depends on a payment that had no answer. False when its outcome stays unknown.
  Task<bool> KnowBalances();
  /// Unless somebody else has told the player already.
  Task<> TellFailure(Failure failure);

  // What comes after a chapter (ChapterEnds.cpp)

  Task<> EndChapter();
  /// In tickets.
  int RestartPrice() const;
  void ShowChapterEnd();
  void ShowEpisodeEnd(bool isLast);
  using Request = Task<Result<GameService::NewSave>> (GameService::*)(SaveData);
  /// Goes on with the save that the request brings. It may cost tickets, and is asked about when there is a
  /// text.
  Task<> Process(int tickets, std::string titleKey, std::string textKey, Request request);
  Task<Result<GameService::NewSave>> Send(Request request);
  Task<> Jump(std::string chapterId);
  Task<> ResetProgress();
  Task<> Continue(Result<GameService::NewSave> answer);
  /// False, and the player knows why, when there is no new save.
  Task<bool> Adopt(Result<GameService::NewSave> answer);
  void OpenAppList(const char* metric);

  const Environment environment;
  std::shared_ptr<const Drama::DramaData> drama;
  bool textBoxVisible = false, choicesVisible = false, backlogVisible = false, chapterEndVisible = false,
       quickTimeVisible = false, tappedInVain = false;
  /// What the present chapter has set going.
  Scheduler::Handle flow;
  bool toldOfFailure = false;
};

}  // namespace Plotvane
