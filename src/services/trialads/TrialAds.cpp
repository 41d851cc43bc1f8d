#include "services/trialads/TrialAds.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/Layout.h"
#include "ui/common/ScreenFile.h"

namespace Plotvane {
namespace {

/// An advert that is over sooner than in three seconds counts as none.
constexpr float Length = 5;

}  // namespace

std::shared_ptr<TrialAds> TrialAds::Create(Ui::Canvas& canvas, LocalizedText& texts, std::string& error) {
  auto card = ReadScreen(canvas, texts, "trialad", error);
  if (!card) return nullptr;
  const std::shared_ptr<TrialAds> ads(new TrialAds(canvas, std::move(card)));
  error = ads->Bind();
  return error.empty() ? ads : nullptr;
}

TrialAds::~TrialAds() {
  card->Remove();
}

std::string TrialAds::Bind() {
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

void TrialAds::Initialize(const std::string&) {
  if (listener) listener->OnInitialized();
}

void TrialAds::Load(const std::string&) {
  if (listener) listener->OnLoaded();
}

void TrialAds::Show(const std::string&) {
  secondsLeft = Length;
  Count(0);
  canvas.Root().Add(card).SetActive(true);  // on top
}

void TrialAds::Count(float seconds) {
  secondsLeft = std::max(0.0f, secondsLeft - seconds);
  number->SetText(secondsLeft > 0 ? std::to_string(static_cast<int>(std::ceil(secondsLeft))) : "✓");
  bar->SetWidth(Ui::Length::Share(1 - secondsLeft / Length));
  running->SetActive(secondsLeft > 0);
  finished->SetActive(secondsLeft <= 0);
}

void TrialAds::Close() {
  card->SetActive(false);
  if (listener) listener->OnShown(secondsLeft <= 0);
}

}  // namespace Plotvane
