#pragma once

#include "modules/Content.h"
#include "ui/game/GameUIView.h"

namespace Plotvane {

/// Stands between the story and its screen.
class GameUIPresenter : public Content::IUiHost, public Engine::View {
 public:
  using Action = std::function<void()>;

  /// What the screen has to ask, and what it reports. Who listens names only what it needs.
  class IListener {
   public:
    virtual ~IListener() = default;
    /// Rubies still to be paid for an option; below 1 it can be taken.
    virtual int GetPremiumPrice(const std::string& /*purchaseId*/) { return 0; }
    /// Runs `onBought` when the purchase has succeeded, and never otherwise.
    virtual void BuyPremium(const std::string& /*purchaseId*/, Action /*onBought*/) {}
    virtual std::string GetBacklogText() { return ""; }
    virtual void OnTextBoxVisible(bool /*visible*/) {}
    virtual void OnChoicesVisible(bool /*visible*/) {}
    virtual void OnBacklogVisible(bool /*visible*/) {}
    virtual void OnQuickTimeVisible(bool /*visible*/) {}
  };

  /// Becomes the story's screen.
  GameUIPresenter(GameUIView& view, Engine& engine, Content& content);
  /// None hears nothing.
  void SetListener(IListener* newListener);

  void SetJapaneseMode(bool on) { view.SetJapaneseMode(on); }
  bool IsJapaneseMode() { return view.TextBox().IsJapaneseMode(); }
  /// The story stands while the backlog is open.
  void ShowBacklog();
  void HideBacklog() { view.Backlog().SetVisible(false); }
  bool IsBacklogVisible() { return view.Backlog().IsVisible(); }
  /// Once per frame, with what can be touched in the scene.
  void ShowThings(const std::vector<ThingsUI::Thing>& things);
  /// Once per frame, with the quick-time game that runs or none.
  void ShowQuickTime(const QuickTimeGame& game);
  /// The back key: closes the backlog or the topmost dialog. Otherwise it ends auto mode and is left to
  /// others: false.
  bool OnBack();

  void SetTextBoxVisible(bool visible) override;
  void SetText(const std::string& speaker, const std::string& text) override;
  void SetBackgroundAlpha(float alpha) override { view.TextBox().SetBackgroundAlpha(alpha); }
  void CompleteTyping() override { view.TextBox().CompleteTyping(); }
  bool IsTypingDone() override { return !view.TextBox().IsTyping(); }
  void SetAutoIcon(bool on) override { view.TextBox().SetAutoIcon(on); }
  void SetReadyIcon(bool visible) override;
  void ClearQuestions() override;
  void AddQuestion(const std::string& text, const std::string& purchaseID, Action onChoice) override;
  void CloseDialogs() override { view.Modal().CloseAll(); }
  void ShowMessage(const std::string& title, const std::string& text, Action onClose) override;
  void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action onNo) override;

  int GetDepth() override { return 0; }
  void RenderTo(const RenderTargetPtr& target) override { view.RenderTo(target); }
  void SetVisible(bool visible) override { view.SetVisible(visible); }

 private:
  void ProcessQuestion(const std::string& purchaseID, const Action& onChoice);
  /// Not while something else than reading on is asked for.
  void ShowReadyIcon();

  GameUIView& view;
  Engine& engine;
  Content& content;
  IListener* listener;
  Engine::Hold backlogHold;
  /// Grows when choices are cleared, so that a late purchase takes no answer of a choice that is over.
  int choiceRound = 0;
  bool isReady = false;
  bool hasQuickTime = false;
  bool asksForTouch = false;
};

}  // namespace Plotvane
