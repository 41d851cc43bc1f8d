#pragma once

#include "modules/Content.h"
#include "ui/game/GameUIView.h"

namespace Plotvane {

/// Stands between the story and its screen.
class GameUIPresenter : public Content::IUiHost, public Engine::View {
 public:
  using Action = std::function<void()>;

  class IListener {
   public:
    virtual ~IListener() = default;
    /// Rubies still to be paid for an option; below 1 it can be taken.
    virtual int GetPremiumPrice(const std::string& purchaseId) = 0;
    /// Runs `onBought` when the purchase has succeeded, and never otherwise.
    virtual void BuyPremium(const std::string& purchaseId, Action onBought) = 0;
    virtual std::string GetBacklogText() = 0;
    virtual void OnTextBoxVisible(bool visible) = 0;
    virtual void OnChoicesVisible(bool visible) = 0;
    virtual void OnBacklogVisible(bool visible) = 0;
    /// The buttons of the text box.
    virtual void OnAutoButton(bool on) = 0;
    virtual void OnCloseButton() = 0;
  };

  GameUIPresenter(GameUIView& view, IListener& listener);

  void SetJapaneseMode(bool on) { view.SetJapaneseMode(on); }
  bool IsJapaneseMode() { return view.TextBox().IsJapaneseMode(); }
  void ShowBacklog();
  void HideBacklog() { view.Backlog().SetVisible(false); }
  /// The back key: closes the backlog or the topmost dialog. False when there is nothing that it closes.
  bool CloseTopmost();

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
  void ShowReadyIcon() { view.TextBox().SetReadyIcon(isReady && !view.Questions().IsVisible()); }

  GameUIView& view;
  IListener& listener;
  /// Grows when choices are cleared, so that a late purchase takes no answer of a choice that is over.
  int choiceRound = 0;
  bool isReady = false;
};

}  // namespace Plotvane
