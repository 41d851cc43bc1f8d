#include "ui/minigames/Jackpot.h"

#include <algorithm>
#include <utility>

#include "platform/ui/Layout.h"
#include "ui/common/ScreenLayout.h"
#include "ui/minigames/AnimationSequence.h"

namespace Plotvane {
namespace {

constexpr float FadeSeconds = 0.5f;
/// Each reel spins at a random speed in this range, in turns per second.
constexpr float MinReelSpeed = 0.9f, MaxReelSpeed = 1.1f;

/// A touch area that reacts to the press instead of the release, so that the reels stop without a delay.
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

/// Adds an element that fills its parent. `index`: its position among the parent's children; by default it is
/// on top.
template <class T>
std::shared_ptr<T> AddStretchedChild(Ui::Element& parent, std::shared_ptr<T> element,
                                     std::size_t index = SIZE_MAX) {
  element->SetWidth(Ui::Length::Fill());
  element->SetHeight(Ui::Length::Fill());
  parent.Add(element, index);
  return element;
}

/// Binds the elements NAME0, NAME1 and so on.
template <class Elements>
void BindNumbered(Ui::Binder& binder, const std::string& name, Elements& elements) {
  for (std::size_t i = 0; i < elements.size(); ++i) binder.Bind(name + std::to_string(i), elements[i]);
}

}  // namespace

std::unique_ptr<Jackpot> Jackpot::Create(Ui::Element& layer, const Environment& environment,
                                         std::string& error) {
  std::unique_ptr<Jackpot> jackpot(new Jackpot(environment));
  jackpot->root = LoadScreenLayout(environment.canvas, environment.texts, "jackpot", error);
  if (!jackpot->root) return nullptr;
  error = jackpot->Initialize(environment.canvas.GetGraphics());
  if (!error.empty()) return nullptr;
  layer.Add(jackpot->root);
  return jackpot;
}

Jackpot::~Jackpot() {
  if (root) root->Remove();
}

// --- Setup

// Sets up the slot machine, which isn't shown yet. Returns an error message, or an empty string on success.
ErrorMessage Jackpot::Initialize(Graphics& graphics) {
  std::string error = BindElements();
  if (error.empty()) error = CreateReels();
  if (error.empty()) error = CreateParticleEffects(graphics);
  if (!error.empty()) return error;

  for (std::size_t i = 0; i < glows.size(); ++i) glowColors[i] = glows[i]->color;
  muteIconColor = muteIcon->color;
  root->onFrame = [this](float seconds) { Tick(seconds); };
  root->SetActive(false);
  SetAvailable(false);
  return "";
}

// Finds the elements of the slot machine in its layout, and sets the handlers of the buttons. Returns an
// error message, or an empty string on success.
ErrorMessage Jackpot::BindElements() {
  Ui::Element* playArea = nullptr;
  Ui::Binder binder(*root);
  binder.Bind("play", playArea)
      .Bind("exit", exitButton)
      .Bind("available", availableText)
      .Bind("unavailable", unavailableText)
      .Bind("lose", loseText)
      .Bind("points", pointsText)
      .Bind("fade", fade)
      .Bind("lever", lever)
      .Bind("background", background)
      .Bind("prize", prize)
      .Bind("chestClosed", chestClosed)
      .Bind("chestOpened", chestOpened)
      .Bind("winPoints", winPoints)
      .Bind("mute", muteButton)
      .Bind("unmute", unmuteButton)
      .Bind("muteIcon", muteIcon)
      .Bind("unmuteIcon", unmuteIcon)
      .OnClick("exit", [this] { Back(); })
      .OnClick("mute", [this] { SetSound(false); })
      .OnClick("unmute", [this] { SetSound(true); });
  BindNumbered(binder, "glow", glows);
  BindNumbered(binder, "lamps", lamps);
  BindNumbered(binder, "knob", knobs);
  if (playArea) AddStretchedChild(*playArea, std::make_shared<TapArea>([this] { AdvancePhase(); }));
  return binder.Errors();
}

// Creates the reels of the slot machine, which all have the same symbols. Returns an error message, or an
// empty string on success.
ErrorMessage Jackpot::CreateReels() {
  Ui::Element* symbolList = nullptr;
  std::array<Ui::Element*, ReelCount> windows{};
  Ui::Binder binder(*root);
  binder.Bind("symbols", symbolList);
  BindNumbered(binder, "reel", windows);
  if (std::string layoutErrors = binder.Errors(); !layoutErrors.empty()) return layoutErrors;

  const std::vector<TexturePtr> textures = ReadSymbolTextures(*symbolList);
  // With a single symbol, `RandomSymbolExcept` would loop forever.
  if (textures.size() < 2) return "The layout \"jackpot\" needs at least two symbols";

  // The first child of each window is the drum behind the reel, the second is the glass in front of it.
  constexpr std::size_t BetweenDrumAndGlass = 1;
  for (std::size_t i = 0; i < reels.size(); ++i)
    reels[i] = AddStretchedChild(*windows[i], std::make_shared<Reel>(textures), BetweenDrumAndGlass);
  return "";
}

// Reads the symbols from the layout: stores their names, and returns their images in the same order.
std::vector<TexturePtr> Jackpot::ReadSymbolTextures(const Ui::Element& symbolList) {
  std::vector<TexturePtr> textures;
  for (const auto& child : symbolList.Children()) {
    const auto* symbol = dynamic_cast<Ui::ImageView*>(child.get());
    if (!symbol || !symbol->GetTexture()) continue;
    symbolNames.push_back(symbol->name);
    textures.push_back(symbol->GetTexture());
  }
  return textures;
}

// Creates the particle effects for a win: coins and stars. Returns an error message, or an empty string on
// success.
ErrorMessage Jackpot::CreateParticleEffects(Graphics& graphics) {
  Ui::Element *coinArea = nullptr, *starArea = nullptr;
  std::string layoutErrors =
      Ui::Binder(*root).Bind("coinPlace", coinArea).Bind("starPlace", starArea).Errors();
  if (!layoutErrors.empty()) return layoutErrors;
  const auto bundle = EffectView::LoadBundle(graphics, "jackpot/effects");
  if (!bundle) return "Unable to load the particle effects jackpot/effects.json";
  coins = AddStretchedChild(*coinArea, std::make_shared<EffectView>(bundle, "coins", random));
  stars = AddStretchedChild(*starArea, std::make_shared<EffectView>(bundle, "stars", random));
  return "";
}

// --- Opening and closing

// Opens the slot machine: it fades in from black.
void Jackpot::StartGame(Callbacks newCallbacks) {
  callbacks = std::move(newCallbacks);
  root->SetActive(true);
  loseText->SetActive(false);
  HideWinScene();
  for (const auto& reel : reels) reel->Reset();

  fade->SetActive(true);
  AnimationSequence sequence(timeline);
  sequence.AppendAnimation(FadeSeconds, Easing::Linear,
                           [this](float progress) { fade->transform.opacity = 1 - progress; });
  sequence.AppendCallback([this] { fade->SetActive(false); });

  sounds.StartMusicUnlessMuted();
  UpdateMuteButtons();
}

// Closes the slot machine: it fades to black and is then hidden. Does nothing during an animation.
void Jackpot::Back() {
  if (IsAnimating()) return;
  fade->SetActive(true);
  AnimationSequence sequence(timeline);
  sequence.AppendAnimation(FadeSeconds, Easing::Linear,
                           [this](float progress) { fade->transform.opacity = progress; });
  sequence.AppendCallback([this] {
    root->SetActive(false);
    sounds.StopAll();
    if (callbacks.onExit) callbacks.onExit();
  });
}

void Jackpot::SetAvailable(bool canStartRound) {
  isAvailable = canStartRound;
  availableText->SetActive(isAvailable);
  unavailableText->SetActive(!isAvailable);
}

void Jackpot::SetPoints(int playerPoints) {
  pointsText->SetText(std::to_string(playerPoints));
}

void Jackpot::SetSound(bool on) {
  sounds.SetEnabled(on);
  UpdateMuteButtons();
}

void Jackpot::UpdateMuteButtons() {
  muteButton->SetActive(sounds.IsEnabled());
  unmuteButton->SetActive(!sounds.IsEnabled());
}

void Jackpot::Tick(float seconds) {
  time += seconds;
  PulseControls();
  timeline.Tick(seconds);
  if (phase == Phase::LastReelStopping) AdvancePhase();
  leverTimeline.Tick(seconds);
  RotateGlows(seconds);
  BlinkLamps();
  for (const auto& reel : reels) reel->Tick(seconds);
}

// --- Phases of a round

void Jackpot::SetPhase(Phase next) {
  phase = next;
  knobs[0]->SetActive(phase == Phase::Spinning);
  knobs[1]->SetActive(phase == Phase::FirstReelStopped);
  knobs[2]->SetActive(phase == Phase::SecondReelStopped);
}

// Handles a tap on the slot machine: depending on the phase of the round, starts a new round, stops the next
// reel or dismisses the result. Also called in every frame while the last reel is stopping, so that the
// result appears without another tap.
void Jackpot::AdvancePhase() {
  if (IsAnimating()) return;
  switch (phase) {
    case Phase::Idle:
      if (isAvailable && callbacks.onRequestResult && callbacks.onResultDismissed) StartRound();
      break;
    case Phase::WaitingForResult:
      break;
    case Phase::Spinning:
      StopReel(0);
      SetPhase(Phase::FirstReelStopped);
      break;
    case Phase::FirstReelStopped:
      StopReel(1);
      SetPhase(Phase::SecondReelStopped);
      break;
    case Phase::SecondReelStopped:
      StopReel(2);
      SetPhase(Phase::LastReelStopping);
      break;
    case Phase::LastReelStopping:
      if (!reels.back()->IsRolling()) ShowResult();
      break;
    case Phase::ShowingResult:
      DismissResult();
      break;
  }
}

void Jackpot::StartRound() {
  sounds.PlaySFX("click003");
  PullLever();
  SetPhase(Phase::WaitingForResult);
  exitButton->SetActive(false);
  availableText->SetActive(false);
  // The callback requests the result of the round from the server.
  callbacks.onRequestResult([this](const std::optional<PlayResult>& result) { HandlePlayResult(result); });
}

// Lets the reels spin once the result of the round has arrived. Without a result, the request has failed, and
// the player can try again.
void Jackpot::HandlePlayResult(const std::optional<PlayResult>& result) {
  if (phase != Phase::WaitingForResult) return;
  if (!result) {
    ReturnToIdle();
    return;
  }
  currentResult = *result;
  SetPhase(Phase::Spinning);
  for (const auto& reel : reels) reel->Spin(random.Between(MinReelSpeed, MaxReelSpeed));
}

void Jackpot::StopReel(int index) {
  sounds.PlaySFX("click001");
  Reel& reel = *reels[static_cast<std::size_t>(index)];
  reel.RollTo(ChooseSymbol(index), [this] { sounds.PlaySFX("click002"); });
}

// Returns the index of the symbol at which a reel stops. If the player has won, all reels show the same
// symbol. Otherwise, neighboring reels show different ones.
int Jackpot::ChooseSymbol(int reelIndex) {
  const int previousSymbol = SymbolOfPreviousReel(reelIndex);
  const bool isWon = currentResult.points > 0;
  return isWon ? ChooseWinningSymbol(previousSymbol) : RandomSymbolExcept(previousSymbol);
}

// Returns the symbol for a win: the one that the server has specified, or else the symbol of the previous
// reel. If there is neither, returns a random symbol.
int Jackpot::ChooseWinningSymbol(int previousSymbol) {
  const auto serverSymbol = std::ranges::find(symbolNames, currentResult.symbol);
  if (serverSymbol != symbolNames.end()) return static_cast<int>(serverSymbol - symbolNames.begin());
  if (previousSymbol != Reel::NoSymbol) return previousSymbol;
  return RandomSymbolExcept(Reel::NoSymbol);
}

// Returns the symbol at which the previous reel stops, or `NoSymbol` for the first reel. Reopening the game
// resets the symbols of stopped reels to `NoSymbol`.
int Jackpot::SymbolOfPreviousReel(int reelIndex) const {
  return reelIndex > 0 ? GetReel(reelIndex - 1).TargetSymbol() : Reel::NoSymbol;
}

// Returns a random symbol that isn't `excluded`. With `NoSymbol`, all symbols are possible.
int Jackpot::RandomSymbolExcept(int excluded) {
  const auto count = static_cast<int>(symbolNames.size());
  int symbol = random.NextInt(0, count);
  while (symbol == excluded) symbol = random.NextInt(0, count);
  return symbol;
}

void Jackpot::ShowResult() {
  SetPhase(Phase::ShowingResult);
  if (currentResult.points > 0) {
    PlayWinAnimation();
  } else {
    PlayLossAnimation();
  }
}

void Jackpot::DismissResult() {
  ReturnToIdle();
  loseText->SetActive(false);
  HideWinScene();
  if (callbacks.onResultDismissed) callbacks.onResultDismissed();
}

void Jackpot::ReturnToIdle() {
  SetPhase(Phase::Idle);
  exitButton->SetActive(true);
  availableText->SetActive(isAvailable);
}

}  // namespace Plotvane
