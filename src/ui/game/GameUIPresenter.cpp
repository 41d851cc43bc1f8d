#include "ui/game/GameUIPresenter.h"

#include <utility>

#include "base/Utf.h"

namespace Plotvane {

GameUIPresenter::GameUIPresenter(GameUIView& view, Engine& engine, Content& content)
    : view(view), engine(engine), content(content) {
  SetListener(nullptr);
  view.onBacklogButton = [this] { ShowBacklog(); };
  view.Backlog().onHidden = [this] {
    backlogHold.reset();
    listener->OnBacklogVisible(false);
  };
  view.TextBox().onAutoButton = [&engine](bool on) { engine.ApplyTextSettings(on, true, true); };
  view.TextBox().onCloseButton = [&content] { content.PauseIfRunning(); };
  content.SetUiHost(this);
}

void GameUIPresenter::SetListener(IListener* newListener) {
  static IListener nobody;
  listener = newListener ? newListener : &nobody;
}

void GameUIPresenter::ShowBacklog() {
  const std::string text = listener->GetBacklogText();
  if (Trimmed(text).empty()) return listener->OnBacklogVisible(false);
  backlogHold = engine.PauseClock();
  view.Backlog().SetVisible(true);
  view.Backlog().UpdateContent(text);
  // Its lines are made for the width of the window, which may change while they are read.
  Ui::Element& screen = view.Root();
  screen.Find("backlog")->onFrame = [this, &screen, text, width = screen.Area().width](float) mutable {
    if (std::exchange(width, screen.Area().width) != width) view.Backlog().UpdateContent(text);
  };
  listener->OnBacklogVisible(true);
}

void GameUIPresenter::ShowClickables(const std::vector<ClickablesUI::Clickable>& things) {
  view.Clickables().Show(things);
  const bool asks = !things.empty() && !content.IsWaitingForTap();
  if (std::exchange(asksForTouch, asks) != asks) ShowReadyIcon();
}

void GameUIPresenter::ShowQuickTime(const QuickTimeGame& game) {
  const bool runs = view.ShowQuickTime(game);
  if (std::exchange(hasQuickTime, runs) == runs) return;
  view.TapBlocker().SetActive(!runs);
  ShowReadyIcon();
  listener->OnQuickTimeVisible(runs);
}

void GameUIPresenter::ShowReadyIcon() {
  view.TextBox().SetReadyIcon(isReady && !hasQuickTime && !asksForTouch && !hasChoices);
}

bool GameUIPresenter::OnBack() {
  if (view.Backlog().IsVisible()) {
    HideBacklog();
    return true;
  }
  if (view.Modal().TryCloseTopmost() || view.Questions().ClosePrice()) return true;
  engine.ApplyTextSettings(false, true, true);
  return false;
}

void GameUIPresenter::SetTextBoxVisible(bool visible) {
  view.TextBox().SetVisible(visible);
  // Nothing that can't be answered covers the scene.
  view.Questions().SetVisible(hasChoices && !content.IsPausedByPlayer());
  listener->OnTextBoxVisible(visible);
}

void GameUIPresenter::SetText(const std::string& speaker, const std::string& text) {
  view.TextBox().SetSpeaker(speaker);
  view.TextBox().SetText(text);
}

void GameUIPresenter::SetReadyIcon(bool visible) {
  isReady = visible;
  ShowReadyIcon();
}

void GameUIPresenter::ClearQuestions() {
  ++choiceRound;
  hasChoices = false;
  view.Questions().Clear();
  ShowReadyIcon();
  listener->OnChoicesVisible(false);
}

void GameUIPresenter::AddQuestion(const std::string& text, const std::string& purchaseID, Action onChoice) {
  hasChoices = true;
  view.Questions().SetVisible(true);
  ShowReadyIcon();
  listener->OnChoicesVisible(true);
  view.Questions().AddChoice(
      text, listener->GetPremiumPrice(purchaseID),
      [this, purchaseID, onChoice = std::move(onChoice)] { ProcessQuestion(purchaseID, onChoice); });
}

void GameUIPresenter::ProcessQuestion(const std::string& purchaseID, const Action& onChoice) {
  if (listener->GetPremiumPrice(purchaseID) < 1) {
    // Taking the answer clears the choices, and the button that holds this action with them.
    const Action taken = onChoice;
    taken();
    return;
  }
  listener->BuyPremium(purchaseID, [this, purchaseID, onChoice, round = choiceRound] {
    // One purchase a tap: when the price is still due, the player decides again.
    if (round == choiceRound && listener->GetPremiumPrice(purchaseID) < 1) onChoice();
  });
}

void GameUIPresenter::ShowMessage(const std::string& title, const std::string& text, Action onClose) {
  view.Modal().ShowMessage(title, text, std::move(onClose));
}

void GameUIPresenter::ShowYesNoModal(const std::string& title, const std::string& text, Action onYes,
                                     Action onNo) {
  view.Modal().ShowYesNoModal(title, text, std::move(onYes), std::move(onNo));
}

}  // namespace Plotvane
