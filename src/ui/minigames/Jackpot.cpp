#include "ui/minigames/Jackpot.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/ui/Layout.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

constexpr float FadeSeconds = 0.5f;
/// In turns per second.
constexpr float SlowestSpin = 0.9f, FastestSpin = 1.1f;

/// Hears the finger as it comes down, as a machine's button does.
class TapArea : public Ui::Element {
 public:
  explicit TapArea(std::function<void()> onTap) : onTap(std::move(onTap)) { isDefaultControl = true; }
  bool AcceptsPointer() const override { return true; }
  void OnPointer(const Ui::PointerEvent& event) override {
    if (event.phase == Ui::PointerEvent::Phase::Press) onTap();
  }

 private:
  const std::function<void()> onTap;
};

/// As large as the layer that the layout has for it.
template <class T>
std::shared_ptr<T> Put(Ui::Element& layer, std::shared_ptr<T> element, std::size_t index = SIZE_MAX) {
  element->SetWidth(Ui::Length::Fill());
  element->SetHeight(Ui::Length::Fill());
  layer.Add(element, index);
  return element;
}

}  // namespace

std::unique_ptr<Jackpot> Jackpot::Create(Ui::Element& layer, const Environment& environment,
                                         std::string& error) {
  std::unique_ptr<Jackpot> jackpot(new Jackpot(environment));
  jackpot->root = LoadScreenLayout(environment.canvas, environment.texts, "jackpot", error);
  if (!jackpot->root) return nullptr;
  error = jackpot->Bind(environment);
  if (!error.empty()) return nullptr;
  layer.Add(jackpot->root);
  return jackpot;
}

Jackpot::~Jackpot() {
  if (root) root->Remove();
}

std::string Jackpot::Bind(const Environment& environment) {
  Ui::Element *play = nullptr, *coinPlace = nullptr, *starPlace = nullptr;
  Ui::Binder binder(*root);
  binder.Bind("play", play)
      .Bind("exit", exitButton)
      .Bind("available", availableText)
      .Bind("unavailable", unavailableText)
      .Bind("lose", loseText)
      .Bind("points", pointsText)
      .Bind("fade", fade)
      .Bind("lever", lever)
      .Bind("background", background)
      .Bind("chestClosed", chestClosed)
      .Bind("chestOpened", chestOpened)
      .Bind("winPoints", winPoints)
      .Bind("coinPlace", coinPlace)
      .Bind("starPlace", starPlace)
      .Bind("mute", muteButton)
      .Bind("unmute", unmuteButton)
      .Bind("muteIcon", muteIcon)
      .Bind("unmuteIcon", unmuteIcon)
      .OnClick("exit", [this] { OnExit(); })
      .OnClick("mute", [this] { SetSound(false); })
      .OnClick("unmute", [this] { SetSound(true); });
  const auto bindAll = [&](const std::string& name, auto& elements) {
    for (std::size_t i = 0; i < elements.size(); ++i) binder.Bind(name + std::to_string(i), elements[i]);
  };
  bindAll("glow", glows);
  bindAll("lamps", lamps);
  bindAll("knob", knobs);
  if (std::string missing = binder.Missing(); !missing.empty()) return missing;
  if (std::string missing = BuildReels(); !missing.empty()) return missing;

  const auto bundle = EffectView::LoadBundle(environment.canvas.GetGraphics(), "jackpot/effects");
  if (!bundle) return "The effects of the jackpot can't be read";
  coins = Put(*coinPlace, std::make_shared<EffectView>(bundle, "coins", random));
  stars = Put(*starPlace, std::make_shared<EffectView>(bundle, "stars", random));
  Put(*play, std::make_shared<TapArea>([this] { OnInput(); }));
  std::ranges::transform(glows, glowColors.begin(), &Ui::ImageView::color);
  buttonColor = muteIcon->color;
  root->onFrame = [this](float seconds) { Tick(seconds); };
  root->SetActive(false);
  SetAvailable(false);
  return "";
}

std::string Jackpot::BuildReels() {
  Ui::Element* list = nullptr;
  std::array<Ui::Element*, ReelCount> windows{};
  Ui::Binder binder(*root);
  binder.Bind("symbols", list);
  for (std::size_t i = 0; i < windows.size(); ++i) binder.Bind("reel" + std::to_string(i), windows[i]);
  if (std::string missing = binder.Missing(); !missing.empty()) return missing;

  std::vector<TexturePtr> pictures;
  for (const auto& child : list->Children()) {
    const auto* picture = dynamic_cast<Ui::ImageView*>(child.get());
    if (!picture || !picture->GetTexture()) continue;
    symbolNames.push_back(picture->name);
    pictures.push_back(picture->GetTexture());
  }
  // A lost play has to show different ones.
  if (pictures.size() < 2) return "The jackpot has too few symbols";
  for (std::size_t i = 0; i < reels.size(); ++i)
    reels[i] = Put(*windows[i], std::make_shared<Reel>(pictures), 1);  // between drum and glass
  return "";
}

void Jackpot::StartGame(Host newHost) {
  host = std::move(newHost);
  root->SetActive(true);
  loseText->SetActive(false);
  SetWinGameObjectsVisible(false);
  fade->SetActive(true);
  timeline.Reset();
  timeline.AddLerp("", 0, FadeSeconds, [this](float k) { fade->transform.opacity = 1 - k; });
  timeline.AddEvent("", timeline.GetEndSeconds(), [this](float) { fade->SetActive(false); });
  for (const auto& reel : reels) reel->Reset();
  sounds.Open();
  SetSound(sounds.IsOn());
}

void Jackpot::OnExit() {
  if (timeline.GetRemaining() > 0) return;
  fade->SetActive(true);
  timeline.Reset();
  timeline.AddLerp("", 0, FadeSeconds, [this](float k) { fade->transform.opacity = k; });
  timeline.AddEvent("", timeline.GetEndSeconds(), [this](float) {
    root->SetActive(false);
    sounds.Close();
    if (host.onExit) host.onExit();
  });
}

void Jackpot::SetAvailable(bool isAvailable) {
  available = isAvailable;
  availableText->SetActive(available);
  unavailableText->SetActive(!available);
}

void Jackpot::SetPoints(int points) {
  pointsText->SetText(std::to_string(points));
}

void Jackpot::SetSound(bool on) {
  if (on != sounds.IsOn()) sounds.SetSound(on);
  muteButton->SetActive(on);
  unmuteButton->SetActive(!on);
}

void Jackpot::Tick(float seconds) {
  time += seconds;
  const float pulse = 0.9f + 0.1f * std::sin(1.5f * time);
  availableText->transform.scale = {pulse, pulse};
  const float beat = 1 + 0.2f * std::abs(std::sin(5 * time));
  for (Ui::Element* knob : knobs) knob->transform.scale = {beat, beat};
  timeline.Tick(seconds);
  if (phase == Phase::LastReelStopping) UpdatePhase();
  leverTimeline.Tick(seconds);
  Rotate(seconds);
  BlinkLamps();
  for (const auto& reel : reels) reel->Tick(seconds);
}

void Jackpot::SetPhase(Phase next) {
  phase = next;
  const int stoppable = static_cast<int>(phase) - static_cast<int>(Phase::Spinning);
  for (int i = 0; i < ReelCount; ++i) knobs[static_cast<std::size_t>(i)]->SetActive(i == stoppable);
}

void Jackpot::UpdatePhase() {
  if (timeline.GetRemaining() > 0) return;
  switch (phase) {
    case Phase::Idle:
      if (available && host.onRequestResult && host.onResult) Request();
      return;
    case Phase::WaitingForResult:
      return;
    case Phase::Spinning:
      RollSlot(0);
      return SetPhase(Phase::FirstReelStopped);
    case Phase::FirstReelStopped:
      RollSlot(1);
      return SetPhase(Phase::SecondReelStopped);
    case Phase::SecondReelStopped:
      RollSlot(2);
      return SetPhase(Phase::LastReelStopping);
    case Phase::LastReelStopping:
      if (reels.back()->IsRolling()) return;
      SetPhase(Phase::ShowingResult);
      return play.points > 0 ? WinFX() : LostFX();
    case Phase::ShowingResult:
      Rest();
      loseText->SetActive(false);
      SetWinGameObjectsVisible(false);
      if (host.onResult) host.onResult();
  }
}

void Jackpot::Request() {
  sounds.PlaySFX("click003");
  PullLever();
  SetPhase(Phase::WaitingForResult);
  exitButton->SetActive(false);
  availableText->SetActive(false);
  host.onRequestResult([this](const std::optional<PlayResult>& result) { TakeResult(result); });
}

void Jackpot::TakeResult(const std::optional<PlayResult>& result) {
  if (phase != Phase::WaitingForResult) return;
  if (!result) return Rest();
  play = *result;
  SetPhase(Phase::Spinning);
  for (const auto& reel : reels) reel->Spin(random.Between(SlowestSpin, FastestSpin));
}

void Jackpot::Rest() {
  SetPhase(Phase::Idle);
  exitButton->SetActive(true);
  availableText->SetActive(available);
}

void Jackpot::RollSlot(int index) {
  sounds.PlaySFX("click001");
  reels[static_cast<std::size_t>(index)]->RollTo(ChooseSymbol(index), [this] { sounds.PlaySFX("click002"); });
}

int Jackpot::ChooseSymbol(int index) {
  const int previous = index > 0 ? GetReel(index - 1).Target() : -1;
  const auto count = static_cast<int>(symbolNames.size());
  const auto any = [&] {
    int symbol = previous;
    while (symbol == previous) symbol = random.NextInt(0, count);
    return symbol;
  };
  if (play.points < 1) return any();
  const auto named = std::ranges::find(symbolNames, play.symbol);
  if (named != symbolNames.end()) return static_cast<int>(named - symbolNames.begin());
  return previous < 0 ? any() : previous;
}

}  // namespace Plotvane
