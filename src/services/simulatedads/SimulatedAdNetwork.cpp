#include "services/simulatedads/SimulatedAdNetwork.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/Layout.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

/// Must be more than three seconds: the game ignores shorter ads.
constexpr float AdSeconds = 5;

}  // namespace

std::shared_ptr<SimulatedAdNetwork> SimulatedAdNetwork::Create(Ui::Canvas& canvas, LocalizedText& texts,
                                                               std::string& error) {
  auto card = LoadScreenLayout(canvas, texts, "trialad", error);
  if (!card) return nullptr;
  const std::shared_ptr<SimulatedAdNetwork> ads(new SimulatedAdNetwork(canvas, std::move(card)));
  error = ads->BindUIElements();
  return error.empty() ? ads : nullptr;
}

SimulatedAdNetwork::~SimulatedAdNetwork() {
  card->Remove();
}

/// Connects the elements of the ad's layout to this class. The close button and the back key close the ad.
/// Returns an error message if an element is missing.
ErrorMessage SimulatedAdNetwork::BindUIElements() {
  canvas.AddBackKeyHandler(*card, [this] {
    CloseAd();
    return true;
  });
  card->onFrame = [this](float seconds) { AdvanceCountdown(seconds); };
  return Ui::Binder(*card)
      .Bind("number", countdownText)
      .Bind("bar", progressBar)
      .Bind("running", runningView)
      .Bind("finished", finishedView)
      .OnClick("close", [this] { CloseAd(); })
      .Errors();
}

void SimulatedAdNetwork::Initialize(const std::string&) {
  if (listener) listener->OnInitialized();
}

void SimulatedAdNetwork::Load(const std::string&) {
  if (listener) listener->OnVideoLoaded();
}

void SimulatedAdNetwork::Show(const std::string&) {
  secondsLeft = AdSeconds;
  AdvanceCountdown(0);
  // Adding the card again moves it in front of all other elements.
  canvas.Root().Add(card).SetActive(true);
}

void SimulatedAdNetwork::AdvanceCountdown(float seconds) {
  secondsLeft = std::max(0.0f, secondsLeft - seconds);
  const bool isRunning = secondsLeft > 0;
  countdownText->SetText(isRunning ? std::to_string(static_cast<int>(std::ceil(secondsLeft))) : "✓");
  progressBar->SetWidth(Ui::Length::FractionOfParent(1 - secondsLeft / AdSeconds));
  runningView->SetActive(isRunning);
  finishedView->SetActive(!isRunning);
}

void SimulatedAdNetwork::CloseAd() {
  card->SetActive(false);
  const bool wasWatched = secondsLeft <= 0;
  if (listener) listener->OnFinished(wasWatched);
}

}  // namespace Plotvane
