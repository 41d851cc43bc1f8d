#pragma once

#include "modules/Content.h"
#include "ui/game/GameUIView.h"

namespace Plotvane {

/// Stands between the story and its screen.
class GameUIPresenter : public Content::IUiHost, public Engine::View {
 public:
  using Action = std::function<void()>;

  /// What the screen has to ask, and what it reports. Who listens names only what it needs.
  ///
  /// The way of an option that costs rubies, and why its price is asked so often:
  ///  1. `AddQuestion` asks it to show it. Asking also shows the reader's rubies, which belong beside a
  ///  price.
  ///  2. The first tap opens the price (`QuestionUI`), the second one is on it: nobody pays by tapping on.
  ///  3. `ProcessQuestion` asks again, since an earlier purchase whose answer got lost may have come to
  ///  light.
  ///  4. `BuyPremium` first learns what became of an earlier payment, then asks once more, looks whether the
  ///     rubies suffice, pays, and shows the new balance.
  ///  5. After that the price must be gone: otherwise the reader decides again, for one tap pays only once.
  ///  6. `Content::SelectChoice` takes the answer as any other, and `Content::IListener::OnChoice` refuses it
  ///     if it is unpaid after all: whatever else leads there, no story goes on with what nobody has paid.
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
  /// Call this once per frame with the scene's clickable objects.
  void ShowClickables(const std::vector<ClickablesUI::Clickable>& things);
  /// Once per frame, with the quick-time game that runs or none.
  void ShowQuickTime(const QuickTimeGame& game);
  /// The back key: closes the backlog, the topmost dialog or an open price. Otherwise it ends auto mode and
  /// is left to others: false.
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
  Engine::PauseLock backlogHold;
  /// Grows when choices are cleared, so that a late purchase takes no answer of a choice that is over.
  int choiceRound = 0;
  bool isReady = false;
  bool hasChoices = false;
  bool hasQuickTime = false;
  bool asksForTouch = false;
};

}  // namespace Plotvane
