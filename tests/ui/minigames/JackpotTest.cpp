/*
 * Plays a slot machine with the test in the roles of player and server. One place on the machine
 * takes the taps of a round: the first one pulls the lever and makes the game ask for a result,
 * the next three stop the reels and the last one dismisses the result. The game hands over a
 * callback with its request, so a test can answer at once or late, but only after the lever was
 * pulled. The remaining tests cover the registry of the games and minigames that are created on
 * demand.
 */
#include <algorithm>
#include <cmath>

#include <gmock/gmock.h>

#include "LogRecorder.h"
#include "TemporaryFolder.h"
#include "platform/ui/CanvasFixture.h"
#include "ui/minigames/Jackpot.h"
#include "ui/minigames/LazyMinigame.h"
#include "ui/minigames/Minigames.h"

namespace Plotvane {
namespace {

using Phase = Jackpot::Phase;

/// Fixture with a jackpot whose requests the test answers through `passResultToGame`, as the server would.
class JackpotTest : public Ui::CanvasTest {
 protected:
  void SetUp() override {
    CanvasTest::SetUp();
    texts.SetI18N(LocalizedText::BuiltInTexts("en"));
    CreateGame();
    games.SetPoints(120);
    games.SetAvailable(true);
  }
  std::unique_ptr<Jackpot> CreateJackpot(std::string& error) {
    return Jackpot::Create(canvas->Root(), {*canvas, texts, mixer, *settings, random}, error);
  }
  /// Replaces the game with a new one, which reads the settings from disk again.
  void CreateGame() {
    settings = std::make_unique<Settings>(folder.path / "settings");
    std::string error;
    jackpot = CreateJackpot(error);
    ASSERT_TRUE(jackpot) << error;
    // Forgets the previous game, whose name would otherwise make the registry reject the new one.
    games = {};
    games.Register(*jackpot);
  }
  /// Opens the game and waits until it has faded in.
  void Open() {
    games.StartGame("slot",
                    {.onRequestResult = [this](auto callback) { passResultToGame = std::move(callback); },
                     .onResultDismissed = [this] { ++dismissedResults; },
                     .onExit = [this] { ++exits; }});
    WaitSeconds(0.6f);
  }
  void TapMachine() { Tap(Vec2{360, 700}); }
  /// Pulls the lever and stops all reels. Returns when the last reel has come to rest.
  void PlayOnce(IMinigameScreen::PlayResult result) {
    TapMachine();
    passResultToGame(std::move(result));
    for (int reel = 0; reel < 3; ++reel) TapMachine();
    WaitSeconds(1.7f);
  }

  // Finds hidden elements too, so `IsShown` is about visibility. The name has to exist in the
  // tree.
  Ui::Element& Get(const char* name) { return *canvas->Root().Find(name); }
  std::string TextOf(const char* name) { return canvas->Root().Find<Ui::Text>(name)->GetText(); }
  bool IsShown(const char* name) { return Get(name).IsShown(); }
  Phase CurrentPhase() const { return jackpot->CurrentPhase(); }
  /// Indexes of the symbols in the middle of the reels.
  std::vector<long> Symbols() const {
    constexpr int SymbolCount = 8;
    std::vector<long> symbols;
    // Rounds before taking the remainder, so a reel slightly short of a full turn counts as symbol
    // 0: 0.99 turns are 7.92 symbols, rounded to 8, and 8 % 8 = 0. At 2.5 turns it's 20 % 8 = 4.
    for (int reel = 0; reel < 3; ++reel)
      symbols.push_back(std::lround(jackpot->GetReel(reel).PositionInTurns() * SymbolCount) % SymbolCount);
    return symbols;
  }
  /// Renders the next 0.1 seconds of audio and returns whether they contain sound.
  bool IsAudible() {
    // Two channels with 4800 frames each. `Render` expects the number of frames, hence the halved
    // size. Each call continues where the previous one ended.
    std::vector<float> samples(2 * 4800);
    mixer.Render(samples.data(), samples.size() / 2);
    return std::ranges::any_of(samples, [](float sample) { return std::abs(sample) > 0.001f; });
  }

  TemporaryFolder folder;
  std::unique_ptr<Settings> settings;
  LocalizedText texts;
  AudioMixer mixer;
  Random random{3};
  Minigames games;
  // Declared after the settings, texts, mixer and random numbers that it's given, so it's
  // destroyed before them.
  std::unique_ptr<Jackpot> jackpot;
  IMinigameScreen::ResultCallback passResultToGame;
  int dismissedResults = 0, exits = 0;
};

TEST_F(JackpotTest, ShowsWinningSymbolOnAllReels) {
  Open();
  EXPECT_EQ(TextOf("points"), "120");
  PlayOnce({30, "Quorin"});
  EXPECT_EQ(CurrentPhase(), Phase::ShowingResult);
  EXPECT_THAT(Symbols(), testing::ElementsAre(4, 4, 4));
}

TEST_F(JackpotTest, IgnoresInputUntilWinAnimationEnds) {
  Open();
  PlayOnce({30, "Quorin"});

  struct Moment {
    float time;
    const char* shown;
    const char* hidden;
  };
  float time = 0;
  // Times count from the end of `PlayOnce`, and the loop waits only for the difference to the
  // previous moment, such as 5.5 seconds between 5 and 10.5. At each of them, neither a tap nor
  // the back key may end the animation.
  for (const Moment& moment :
       {Moment{1, "glow0", "chestClosed"}, Moment{2, "prize", "chestClosed"},
        Moment{4, "chestClosed", "winPoints"}, Moment{5, "chestClosed", "prize"},
        Moment{10.5f, "chestClosed", "chestOpened"}, Moment{11.5f, "winPoints", "chestClosed"},
        Moment{14.6f, "chestOpened", "stars"}}) {
    SCOPED_TRACE("after " + std::to_string(moment.time) + " seconds");
    WaitSeconds(moment.time - time);
    time = moment.time;
    TapMachine();
    games.Back();
    EXPECT_EQ(CurrentPhase(), Phase::ShowingResult);
    EXPECT_TRUE(IsShown(moment.shown)) << moment.shown;
    EXPECT_FALSE(IsShown(moment.hidden)) << moment.hidden;
  }
  EXPECT_TRUE(games.IsPlaying()) << "the back key must not close the game during the animation";
  EXPECT_EQ(TextOf("winPoints"), "30 pts");

  WaitSeconds(1);
  EXPECT_TRUE(IsShown("stars"));
  EXPECT_EQ(dismissedResults, 0);
  TapMachine();
  EXPECT_EQ(dismissedResults, 1);
  EXPECT_EQ(CurrentPhase(), Phase::Idle);
  EXPECT_FALSE(IsShown("chestOpened"));
  EXPECT_TRUE(IsShown("exit"));
}

TEST_F(JackpotTest, CountsUpFromZeroToWonPoints) {
  Open();
  PlayOnce({3, ""});
  EXPECT_THAT(Symbols(), testing::Each(Symbols()[0]))
      << "without a named symbol, all reels show the same one";
  WaitSeconds(11.2f);
  std::vector<std::string> shownPoints;
  while (CurrentPhase() == Phase::ShowingResult && shownPoints.size() < 4) {
    const std::string text = TextOf("winPoints");
    // A number stays for several frames, so a text is added only if it differs from the last one.
    if (shownPoints.empty() || shownPoints.back() != text) shownPoints.push_back(text);
    RunFrame();
  }
  EXPECT_THAT(shownPoints, testing::ElementsAre("0 pts", "1 pts", "2 pts", "3 pts"));
}

TEST_F(JackpotTest, NeighboringReelsShowDifferentSymbolsAfterLoss) {
  Open();
  for (int round = 1; round <= 4; ++round) {
    // The zero points make this a loss, even though a symbol is named. Only neighbors are
    // compared: the first and the last reel may agree.
    PlayOnce({0, "cherry"});
    EXPECT_NE(Symbols()[0], Symbols()[1]);
    EXPECT_NE(Symbols()[1], Symbols()[2]);
    WaitSeconds(2.5f);
    TapMachine();
    EXPECT_TRUE(IsShown("lose")) << "taps must be ignored during the animation of the text";
    WaitSeconds(0.7f);
    TapMachine();
    EXPECT_FALSE(IsShown("lose"));
    EXPECT_EQ(dismissedResults, round);
  }
}

TEST_F(JackpotTest, AllowsAnotherPlayAfterFailedRequest) {
  Open();
  TapMachine();
  EXPECT_FALSE(IsShown("exit"));
  TapMachine();
  EXPECT_EQ(CurrentPhase(), Phase::WaitingForResult);
  // The empty answer stands for a failed request. It ends the round without a result to dismiss,
  // and the player can pull the lever again.
  passResultToGame({});
  EXPECT_EQ(CurrentPhase(), Phase::Idle);
  EXPECT_TRUE(IsShown("exit"));
  EXPECT_TRUE(IsShown("available"));
  EXPECT_EQ(dismissedResults, 0);
  PlayOnce({10, "heart"});
  EXPECT_THAT(Symbols(), testing::ElementsAre(1, 1, 1));
}

TEST_F(JackpotTest, IgnoresTapsWhileUnavailableOrClosing) {
  games.SetAvailable(false);
  Open();
  TapMachine();
  EXPECT_EQ(CurrentPhase(), Phase::Idle);
  EXPECT_TRUE(IsShown("unavailable"));

  games.SetAvailable(true);
  // Closing takes time. The game is still fading out when the next tap arrives, and `onExit` is
  // checked only after the wait. From then on, `Back` returns false because no game is left to
  // close.
  EXPECT_TRUE(games.Back());
  TapMachine();
  EXPECT_EQ(CurrentPhase(), Phase::Idle);
  WaitSeconds(0.6f);
  EXPECT_EQ(exits, 1);
  EXPECT_FALSE(games.IsPlaying());
  EXPECT_FALSE(games.Back());
}

TEST_F(JackpotTest, ContinuesRoundAfterReopening) {
  Open();
  TapMachine();
  passResultToGame(IMinigameScreen::PlayResult{20, "seven"});
  WaitSeconds(0.4f);
  games.Back();
  WaitSeconds(0.6f);
  Open();
  EXPECT_THAT(Symbols(), testing::ElementsAre(0, 0, 0)) << "opening the game resets the reels";
  EXPECT_FALSE(IsShown("exit"));
  // No second answer is passed: the result received before closing still decides where the reels
  // stop.
  for (int reel = 0; reel < 3; ++reel) TapMachine();
  WaitSeconds(1.7f);
  EXPECT_THAT(Symbols(), testing::ElementsAre(7, 7, 7));
}

TEST_F(JackpotTest, RemainingReelsShowWinningSymbolAfterReopening) {
  Open();
  TapMachine();
  passResultToGame(IMinigameScreen::PlayResult{20, ""});
  TapMachine();
  EXPECT_EQ(CurrentPhase(), Phase::FirstReelStopped);
  games.Back();
  WaitSeconds(0.6f);
  Open();
  // The first reel was already stopped, so two taps finish the round. Only these two reels are
  // compared because opening the game has reset the first one as well.
  for (int reel = 1; reel < 3; ++reel) TapMachine();
  WaitSeconds(1.7f);
  EXPECT_EQ(CurrentPhase(), Phase::ShowingResult);
  EXPECT_EQ(Symbols()[1], Symbols()[2]);
}

TEST_F(JackpotTest, StoresWhetherSoundIsMuted) {
  Open();
  EXPECT_TRUE(IsAudible());
  Tap(Get("mute"));
  IsAudible();  // Renders the end of the music, which fades out.
  EXPECT_FALSE(IsAudible());

  // The old game goes first because `CreateGame` replaces the settings it was given. If it stayed,
  // the canvas would also have two sets of elements with the same names, and `Get` might find the
  // wrong one.
  jackpot.reset();
  CreateGame();
  Open();
  TapMachine();
  EXPECT_FALSE(IsAudible());
  EXPECT_FALSE(IsShown("mute"));
  Tap(Get("unmute"));
  EXPECT_TRUE(IsAudible());
  // The default of -1 tells a stored 0 from a missing value.
  EXPECT_EQ(settings->GetInt("jackpot.mute", -1), 0);
}

TEST_F(JackpotTest, CreatesMinigameOnlyWhenItIsFirstStarted) {
  jackpot.reset();
  int createdGames = 0;
  LazyMinigame lazy("lazy", [&] {
    ++createdGames;
    std::string error;
    return CreateJackpot(error);
  });
  Minigames registry;
  registry.Register(lazy);
  // No game exists yet, so points and availability have to be kept until the factory runs. The
  // last two checks show that they reach the new game.
  registry.SetPoints(120);
  registry.SetAvailable(true);
  EXPECT_EQ(createdGames, 0);
  for (int i = 0; i < 2; ++i) registry.StartGame("lazy", {});
  EXPECT_EQ(createdGames, 1);
  EXPECT_TRUE(IsShown("available"));
  EXPECT_EQ(TextOf("points"), "120");
}

TEST_F(JackpotTest, ExitsImmediatelyIfMinigameCannotBeCreated) {
  LazyMinigame broken("broken", [] { return nullptr; });
  Minigames registry;
  registry.Register(broken);
  bool isClosed = false;
  registry.StartGame("broken", {.onExit = [&] { isClosed = true; }});
  // `onExit` has to be called within `StartGame`, since no frame runs before this check.
  EXPECT_TRUE(isClosed);
  EXPECT_FALSE(registry.IsPlaying());
}

TEST_F(JackpotTest, RejectsSecondGameWithSameName) {
  std::string error;
  const auto second = CreateJackpot(error);
  LogRecorder log;
  games.Register(*second);
  EXPECT_THAT(log.problems, testing::SizeIs(1));
  EXPECT_THAT(games.GetNames(), testing::ElementsAre("slot"));
}

TEST_F(JackpotTest, IgnoresUnknownGameNames) {
  games.StartGame("cards", {});
  games.StartGame("", {});
  EXPECT_FALSE(games.IsPlaying());
}

}  // namespace
}  // namespace Plotvane
