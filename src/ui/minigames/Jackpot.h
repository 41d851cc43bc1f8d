#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "base/Random.h"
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

/// A machine with three reels and a lever. The player pulls it, stops one reel after the other, and sees what
/// the server has decided when the lever went down.
class Jackpot : public IMinigameScreen {
 public:
  struct Environment {
    Ui::Canvas& canvas;
    LocalizedText& texts;
    AudioMixer& mixer;
    Settings& settings;
    Random& random;
  };
  /// Null and a message when the layout can't be read or lacks something. `layer` is what it lies on.
  static std::unique_ptr<Jackpot> Create(Ui::Element& layer, const Environment& environment,
                                         std::string& error);
  ~Jackpot() override;

  enum class Phase {
    Idle,
    WaitingForResult,
    Spinning,
    FirstReelStopped,
    SecondReelStopped,
    LastReelStopping,  ///< until it has come to rest
    ShowingResult
  };
  Phase CurrentPhase() const { return phase; }
  const Reel& GetReel(int index) const { return *reels[static_cast<std::size_t>(index)]; }

  static constexpr const char* GameName = "slot";
  std::string Name() const override { return GameName; }
  void StartGame(Host host) override;
  void Back() override { OnExit(); }
  void SetAvailable(bool available) override;
  void SetPoints(int points) override;

 private:
  static constexpr int ReelCount = 3;
  static constexpr int GlowCount = 4;

  explicit Jackpot(const Environment& environment)
      : random(environment.random), sounds(environment.mixer, environment.settings) {}
  std::string Bind(const Environment& environment);
  std::string BuildReels();

  // What the player does.
  void OnInput() { UpdatePhase(); }
  void OnExit();
  void SetSound(bool on);

  void Tick(float seconds);
  void SetPhase(Phase next);
  void UpdatePhase();
  void Request();
  void TakeResult(const std::optional<PlayResult>& play);
  void Rest();
  void RollSlot(int index);
  int ChooseSymbol(int index);

  // JackpotShows.cpp

  void PullLever();
  void Rotate(float seconds);
  void BlinkLamps();
  void SetWinGameObjectsVisible(bool visible);
  void WinFX();
  void LostFX();

  Random& random;
  JackpotSounds sounds;
  std::shared_ptr<Ui::Element> root;

  // Of the layout.
  Ui::Element *exitButton = nullptr, *availableText = nullptr, *unavailableText = nullptr,
              *loseText = nullptr, *fade = nullptr, *lever = nullptr;
  Ui::Text *pointsText = nullptr, *winPoints = nullptr;
  Ui::ImageView *background = nullptr, *chestClosed = nullptr, *chestOpened = nullptr;
  Ui::Element *muteButton = nullptr, *unmuteButton = nullptr;
  Ui::ImageView *muteIcon = nullptr, *unmuteIcon = nullptr;
  std::array<Ui::ImageView*, GlowCount> glows{};
  std::array<Color, GlowCount> glowColors;
  std::array<Ui::Element*, 2> lamps{};
  /// Each lies below its reel and is lit when that one is the next to stop.
  std::array<Ui::Element*, ReelCount> knobs{};
  std::shared_ptr<EffectView> coins, stars;
  Color buttonColor;

  std::vector<std::string> symbolNames;
  std::array<std::shared_ptr<Reel>, ReelCount> reels;

  Host host;
  Phase phase = Phase::Idle;
  bool available = false;
  PlayResult play;
  float time = 0;
  /// While anything is left of it, the player's taps are not heard.
  CommandTimeline timeline;
  CommandTimeline leverTimeline;
};

}  // namespace Plotvane
