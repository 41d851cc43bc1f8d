#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "base/Random.h"
#include "base/Result.h"
#include "engine/CommandTimeline.h"
#include "platform/ui/Button.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/ImageView.h"
#include "platform/ui/Text.h"
#include "ui/common/LocalizedText.h"
#include "ui/minigames/EffectView.h"
#include "ui/minigames/IMinigameScreen.h"
#include "ui/minigames/JackpotSounds.h"
#include "ui/minigames/Reel.h"

namespace Plotvane {

class AnimationSequence;

/// A slot machine with three reels. The first tap pulls the lever and requests the result from the server.
/// The next three taps stop the reels one by one. Then the machine shows the result until the player taps
/// again.
class Jackpot : public IMinigameScreen {
 public:
  struct Environment {
    Ui::Canvas& canvas;
    LocalizedText& texts;
    AudioMixer& mixer;
    Settings& settings;
    Random& random;
  };
  /// Creates the screen, hidden at first, as a child of `layer`. Returns null and sets `error` if the layout
  /// is invalid or lacks an element.
  static std::unique_ptr<Jackpot> Create(Ui::Element& layer, const Environment& environment,
                                         std::string& error);
  ~Jackpot() override;

  enum class Phase {
    Idle,
    WaitingForResult,
    Spinning,
    FirstReelStopped,
    SecondReelStopped,
    LastReelStopping,
    ShowingResult
  };
  Phase CurrentPhase() const { return phase; }
  const Reel& GetReel(int index) const { return *reels[static_cast<std::size_t>(index)]; }

  static constexpr const char* GameName = "slot";
  std::string Name() const override { return GameName; }
  /// Opens the game. If it was closed during a round, that round continues.
  void StartGame(Callbacks newCallbacks) override;
  void Back() override;
  void SetAvailable(bool canStartRound) override;
  void SetPoints(int playerPoints) override;

 private:
  static constexpr int ReelCount = 3;
  static constexpr int GlowCount = 4;

  explicit Jackpot(const Environment& environment)
      : random(environment.random), sounds(environment.mixer, environment.settings) {}

  // Functions for the setup. Those with an `ErrorMessage` return an empty string on success.

  ErrorMessage Initialize(Graphics& graphics);
  ErrorMessage BindElements();
  ErrorMessage CreateReels();
  std::vector<TexturePtr> ReadSymbolTextures(const Ui::Element& symbolList);
  ErrorMessage CreateParticleEffects(Graphics& graphics);

  void SetSound(bool on);
  void UpdateMuteButtons();
  void Tick(float seconds);

  void SetPhase(Phase next);
  void AdvancePhase();
  void StartRound();
  void HandlePlayResult(const std::optional<PlayResult>& result);
  void StopReel(int index);
  int ChooseSymbol(int reelIndex);
  int ChooseWinningSymbol(int previousSymbol);
  int SymbolOfPreviousReel(int reelIndex) const;
  int RandomSymbolExcept(int excluded);
  void ShowResult();
  void DismissResult();
  void ReturnToIdle();

  // Functions for the animations, defined in JackpotAnimations.cpp.

  /// While the main animation is running, taps and the back key are ignored.
  bool IsAnimating() const { return timeline.GetRemaining() > 0; }
  void PullLever();
  void PulseControls();
  void RotateGlows(float seconds);
  void BlinkLamps();
  float LampTogglesPerSecond() const;
  void ShowWinScene();
  void HideWinScene();
  void SetBackgroundBrightness(float brightness);
  void PlayWinAnimation();
  void AddGlowAnimation(AnimationSequence& sequence);
  void AddClosedChestAnimation(AnimationSequence& sequence);
  void AddOpenChestAnimation(AnimationSequence& sequence);
  void AddPointCounterAnimation(AnimationSequence& sequence);
  void PlayLossAnimation();

  Random& random;
  JackpotSounds sounds;

  std::shared_ptr<Ui::Element> root;
  Ui::Element *exitButton = nullptr, *availableText = nullptr, *unavailableText = nullptr,
              *loseText = nullptr, *lever = nullptr;
  /// Black layer that covers the screen while the game opens and closes.
  Ui::Element* fade = nullptr;
  Ui::Text *pointsText = nullptr, *winPoints = nullptr;
  Ui::ImageView *background = nullptr, *prize = nullptr, *chestClosed = nullptr, *chestOpened = nullptr;
  Ui::Element *muteButton = nullptr, *unmuteButton = nullptr;
  Ui::ImageView *muteIcon = nullptr, *unmuteIcon = nullptr;
  /// Original color of `muteIcon` and `unmuteIcon`, which are dimmed during the win animation.
  Color muteIconColor;
  std::array<Ui::ImageView*, GlowCount> glows{};
  /// Original colors of the glows, which fade in during the win animation.
  std::array<Color, GlowCount> glowColors;
  /// Two sets of lamps that light up in turn.
  std::array<Ui::Element*, 2> lamps{};
  /// The knobs below the reels. Only the knob of the reel that the next tap stops is visible.
  std::array<Ui::Element*, ReelCount> knobs{};

  std::shared_ptr<EffectView> coins, stars;
  /// Names of the symbols, in the order of the textures on the reels.
  std::vector<std::string> symbolNames;
  std::array<std::shared_ptr<Reel>, ReelCount> reels;

  Callbacks callbacks;
  Phase phase = Phase::Idle;
  bool isAvailable = false;
  /// Result of the current or last round.
  PlayResult currentResult;

  /// Total time for which the game has been open, in seconds. Drives the pulsing controls and the blinking
  /// lamps.
  float time = 0;
  /// Plays the current main animation: the fade-in, the fade-out, a win or a loss.
  CommandTimeline timeline;
  CommandTimeline leverTimeline;
};

}  // namespace Plotvane
