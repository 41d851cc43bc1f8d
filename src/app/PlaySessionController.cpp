#include "app/PlaySessionController.h"

#include <algorithm>
#include <utility>

#include "base/Log.h"

namespace Plotvane {

PlaySessionController::PlaySessionController(Environment environment) : environment(environment) {
  environment.stage.player.content->SetListener(this);
  environment.stage.presenter->SetListener(this);
  environment.saves.beforeWrite = [&player = environment.stage.player] {
    if (player.backlog) player.backlog->Save();
  };
  environment.saves.onFailure = [this] { TellThatNothingIsSaved(); };
  environment.menu.onBack = [&presenter = *environment.stage.presenter] { return presenter.OnBack(); };
  environment.menu.onRestartGame = [this] {
    flow = this->environment.stage.scheduler.Start(ResetProgress());
  };
}

PlaySessionController::~PlaySessionController() {
  flow.Stop();
  warning.Stop();
  environment.stage.player.content->SetListener(nullptr);
  environment.stage.presenter->SetListener(nullptr);
  environment.saves.beforeWrite = environment.saves.onFailure = {};
}

void PlaySessionController::TellThatNothingIsSaved() {
  if (std::exchange(toldOfFailure, true)) return;
  warning = environment.stage.scheduler.Start(
      environment.menu.ShowMessage("", environment.stage.texts.Get("game.notSaved")));
}

void PlaySessionController::SetLanguage(const std::string& title) {
  environment.stage.presenter->SetJapaneseMode(title == "日本語");
}

bool PlaySessionController::IsJapaneseMode() const {
  return environment.stage.presenter->IsJapaneseMode();
}

void PlaySessionController::Init(std::shared_ptr<const Drama::DramaData> newDrama) {
  drama = std::move(newDrama);
  environment.menu.SetRubyHeaderVisible(false);
  environment.menu.SetTicketHeaderVisible(false);
  products.clear();
  if (auto known = environment.service.GetLocalProducts()) {
    products = std::move(*known);
  } else {
    Log::Error(known.error().message);
  }
  textBoxVisible = choicesVisible = backlogVisible = quickTimeVisible = false;
  Show(chapterEndVisible, false);
}

void PlaySessionController::Show(bool& part, bool visible) {
  part = visible;
  environment.menu.SetButtonsVisible((textBoxVisible || choicesVisible || chapterEndVisible) &&
                                     !backlogVisible && !quickTimeVisible);
}

// --- The reader's place

void PlaySessionController::Reach(const Engine::Target& position, bool delayed) {
  environment.stage.player.backlog->Mark(position);
  environment.saves.SetCommand(position, delayed, {});
}

void PlaySessionController::OnInput(const Engine::Target& nextCommandId) {
  Reach(nextCommandId, true);
}

bool PlaySessionController::OnChoice(const std::string& commandId, const std::string& nextCommandId,
                                     const std::string& purchaseId) {
  if (Unpaid(purchaseId)) return false;
  environment.menu.SetRubyHeaderVisible(false);
  Reach(nextCommandId, false);
  uploadSave();
  environment.analytics.SendMetric("choice", {commandId});
  return true;
}

void PlaySessionController::OnPause(bool paused) {
  environment.menu.SetVisible(!paused);
}

std::string PlaySessionController::GetBacklogText() {
  const auto& backlog = environment.stage.player.backlog;
  return backlog ? backlog->GetText() : "";
}

// --- Options that cost rubies

const GameService::LocalProduct* PlaySessionController::Unpaid(const std::string& purchaseId) const {
  const auto product = std::ranges::find(products, purchaseId, &GameService::LocalProduct::id);
  return product != products.end() && product->count < 1 && product->price >= 1 ? &*product : nullptr;
}

int PlaySessionController::GetPremiumPrice(const std::string& purchaseId) {
  const GameService::LocalProduct* const product = Unpaid(purchaseId);
  if (!product) return 0;
  environment.menu.SetRubyHeaderVisible(true);
  environment.menu.SetTicketHeaderVisible(false);
  return product->price;
}

void PlaySessionController::BuyPremium(const std::string& purchaseId, std::function<void()> onBought) {
  const GameService::LocalProduct* const product = Unpaid(purchaseId);
  if (!product || !flow.IsDone()) return;
  if (!environment.menu.CheckRequiredAssets(product->price, product->ticketPrice, 0,
                                            "NOT_ENOUGH_RUBY_TO_CHOICE"))
    return;
  flow = environment.stage.scheduler.Start(Buy(*product, std::move(onBought)));
}

Task<> PlaySessionController::Buy(GameService::LocalProduct product, std::function<void()> onBought) {
  Result<GameService::LocalPurchase> bought = Fail("");
  {
    const auto busy = environment.loading.ShowHUD();
    bought = co_await environment.service.RequestLocalPurchase(product.id, 1);
  }
  if (!bought) {
    if (bought.error().isTakenOver) co_return;
    // A variable: GCC 12 destroys a text that is chosen inside an awaiting expression twice.
    const std::string message =
        bought.error().mayHaveHappened ? "game.outcomeUnknown" : bought.error().message;
    co_await showError(message);
    co_return;
  }
  products = std::move(bought->products);
  applyUserStatus(bought->status);
  onBought();
}

}  // namespace Plotvane
