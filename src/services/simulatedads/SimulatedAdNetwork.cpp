#include "services/simulatedads/SimulatedAdNetwork.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/Layout.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

/// An advert that is over sooner than in three seconds counts as none.
constexpr float Length = 5;

}  // namespace

std::shared_ptr<SimulatedAdNetwork> SimulatedAdNetwork::Create(Ui::Canvas& canvas, LocalizedText& texts,
                                                               std::string& error) {
  auto card = LoadScreenLayout(canvas, texts, "trialad", error);
  if (!card) return nullptr;
  const std::shared_ptr<SimulatedAdNetwork> ads(new SimulatedAdNetwork(canvas, std::move(card)));
  error = ads->Bind();
  return error.empty() ? ads : nullptr;
}

SimulatedAdNetwork::~SimulatedAdNetwork() {
  card->Remove();
}

std::string SimulatedAdNetwork::Bind() {
  canvas.AddBackHandler(*card, [this] {
    Close();
    return true;
  });
  card->onFrame = [this](float seconds) { Count(seconds); };
  return Ui::Binder(*card)
      .Bind("number", number)
      .Bind("bar", bar)
      .Bind("running", running)
      .Bind("finished", finished)
      .OnClick("close", [this] { Close(); })
      .Missing();
}

void SimulatedAdNetwork::Initialize(const std::string&) {
  if (listener) listener->OnInitialized();
}

void SimulatedAdNetwork::Load(const std::string&) {
  if (listener) listener->OnLoaded();
}

void SimulatedAdNetwork::Show(const std::string&) {
  secondsLeft = Length;
  Count(0);
  canvas.Root().Add(card).SetActive(true);  // on top
}

void SimulatedAdNetwork::Count(float seconds) {
  secondsLeft = std::max(0.0f, secondsLeft - seconds);
  number->SetText(secondsLeft > 0 ? std::to_string(static_cast<int>(std::ceil(secondsLeft))) : "✓");
  bar->SetWidth(Ui::Length::Share(1 - secondsLeft / Length));
  running->SetActive(secondsLeft > 0);
  finished->SetActive(secondsLeft <= 0);
}

void SimulatedAdNetwork::Close() {
  card->SetActive(false);
  if (listener) listener->OnFinished(secondsLeft <= 0);
}

}  // namespace Plotvane
