#include <algorithm>
#include <cmath>

#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "base/Log.h"
#include "platform/ui/CanvasTest.h"
#include "ui/minigames/Jackpot.h"
#include "ui/minigames/LazyMinigame.h"
#include "ui/minigames/Minigames.h"

namespace Plotvane {
namespace {

using Phase = Jackpot::Phase;

/// A machine, its host with a server that answers when the test says so, and somebody who plays.
class JackpotTest : public Ui::CanvasTest {
 protected:
  void SetUp() override {
    CanvasTest::SetUp();
    texts.SetI18N(LocalizedText::BuiltInTexts("en"));
    Build();
    games.SetPoints(120);
    games.SetAvailable(true);
  }
  void Build() {
    std::string error;
    settings = std::make_unique<Settings>(folder.path / "settings");
    jackpot = Jackpot::Create(canvas->Root(), {*canvas, texts, mixer, *settings, random}, error);
    ASSERT_TRUE(jackpot) << error;
    games = {};
    games.Register(*jackpot);
  }
  void Open() {
    games.StartGame("slot", {.onRequestResult = [this](auto post) { postResult = std::move(post); },
                             .onResult = [this] { ++results; },
                             .onExit = [this] { ++exits; }});
    Wait(0.6f);
  }
  void Wait(float seconds) {
    for (int frames = static_cast<int>(std::lround(seconds / FrameSeconds)); frames > 0; --frames) Frame();
  }
  Ui::Element& Get(const char* name) { return *canvas->Root().Find(name); }
  std::string TextOf(const char* name) { return canvas->Root().Find<Ui::Text>(name)->GetText(); }
  void TapMachine() { Tap(Vec2{360, 700}); }
  Phase Now() const { return jackpot->CurrentPhase(); }
  bool IsShown(const char* name) { return Get(name).IsShown(); }
  /// The symbols in the middle.
  std::vector<long> Symbols() const {
    std::vector<long> symbols;
    for (int reel = 0; reel < 3; ++reel)
      symbols.push_back(std::lround(jackpot->GetReel(reel).Position() * 8) % 8);
    return symbols;
  }
  bool IsHeard() {
    std::vector<float> samples(2 * 4800);
    mixer.Render(samples.data(), samples.size() / 2);
    return std::ranges::any_of(samples, [](float sample) { return std::abs(sample) > 0.001f; });
  }
  /// From the lever to the last reel at rest.
  void PlayOnce(IMinigameScreen::PlayResult play) {
    TapMachine();
    postResult(std::move(play));
    for (int reel = 0; reel < 3; ++reel) TapMachine();
    Wait(1.7f);
  }

  TemporaryFolder folder;
  std::unique_ptr<Settings> settings;
  LocalizedText texts;
  AudioMixer mixer;
  Random random{3};
  Minigames games;
  std::unique_ptr<Jackpot> jackpot;
  IMinigameScreen::PostResult postResult;
  int results = 0, exits = 0;
};

TEST_F(JackpotTest, AWonPlayShowsItsSymbolOnAllReelsAndThenThePrize) {
  Open();
  EXPECT_EQ(TextOf("points"), "120");
  PlayOnce({30, "Quorin"});
  EXPECT_EQ(Now(), Phase::ShowingResult);
  EXPECT_THAT(Symbols(), testing::ElementsAre(4, 4, 4));

  struct Moment {
    float time;
    const char* shown;
    const char* hidden;
  };
  float time = 0;
  for (const Moment& moment :
       {Moment{1, "glow0", "chestClosed"}, Moment{4, "chestClosed", "winPoints"},
        Moment{10.8f, "chestClosed", "chestOpened"}, Moment{11.5f, "winPoints", "chestClosed"},
        Moment{14.6f, "chestOpened", "stars"}}) {
    Wait(moment.time - time);
    time = moment.time;
    TapMachine();
    games.Back();
    EXPECT_EQ(Now(), Phase::ShowingResult) << "taps mean nothing at " << time;
    EXPECT_TRUE(IsShown(moment.shown)) << moment.shown << " at " << time;
    EXPECT_FALSE(IsShown(moment.hidden)) << moment.hidden << " at " << time;
  }
  EXPECT_TRUE(games.IsPlaying()) << "a back key without effect changes nothing";
  EXPECT_EQ(TextOf("winPoints"), "30 pts");
  Wait(1);
  EXPECT_TRUE(IsShown("stars"));
  EXPECT_EQ(results, 0);
  TapMachine();
  EXPECT_EQ(results, 1);
  EXPECT_EQ(Now(), Phase::Idle);
  EXPECT_FALSE(IsShown("chestOpened"));
  EXPECT_TRUE(IsShown("exit"));
}

TEST_F(JackpotTest, ThePrizeIsCountedPointByPoint) {
  Open();
  PlayOnce({3, ""});
  EXPECT_THAT(Symbols(), testing::Each(Symbols()[0])) << "any symbol, but the same";
  std::vector<std::string> counted;
  for (Wait(11.2f); Now() == Phase::ShowingResult && counted.size() < 4; Frame()) {
    if (counted.empty() || counted.back() != TextOf("winPoints")) counted.push_back(TextOf("winPoints"));
  }
  EXPECT_THAT(counted, testing::ElementsAre("0 pts", "1 pts", "2 pts", "3 pts"));
}

TEST_F(JackpotTest, ALostPlayShowsDifferentSymbols) {
  Open();
  for (int round = 1; round <= 4; ++round) {
    PlayOnce({0, "cherry"});
    EXPECT_NE(Symbols()[0], Symbols()[1]);
    EXPECT_NE(Symbols()[1], Symbols()[2]);
    Wait(2.5f);
    TapMachine();
    EXPECT_TRUE(IsShown("lose")) << "the label still turns in";
    Wait(0.7f);
    TapMachine();
    EXPECT_FALSE(IsShown("lose"));
    EXPECT_EQ(results, round);
  }
}

TEST_F(JackpotTest, WithoutAResultTheMachineRestsAndCanBePlayedAgain) {
  Open();
  TapMachine();
  EXPECT_FALSE(IsShown("exit"));
  TapMachine();
  EXPECT_EQ(Now(), Phase::WaitingForResult);
  postResult({});
  EXPECT_EQ(Now(), Phase::Idle);
  EXPECT_TRUE(IsShown("exit"));
  EXPECT_TRUE(IsShown("available"));
  EXPECT_EQ(results, 0);
  PlayOnce({10, "heart"});
  EXPECT_THAT(Symbols(), testing::ElementsAre(1, 1, 1));
}

TEST_F(JackpotTest, PlaysOnlyWhenItIsOpenAndAvailable) {
  games.SetAvailable(false);
  Open();
  TapMachine();
  EXPECT_EQ(Now(), Phase::Idle);
  EXPECT_TRUE(IsShown("unavailable"));
  games.SetAvailable(true);
  EXPECT_TRUE(games.Back());
  TapMachine();
  EXPECT_EQ(Now(), Phase::Idle) << "it is closing";
  Wait(0.6f);
  EXPECT_EQ(exits, 1);
  EXPECT_FALSE(games.IsPlaying());
  EXPECT_FALSE(games.Back());
}

TEST_F(JackpotTest, APlayGoesOnAfterTheMachineWasLeft) {
  Open();
  TapMachine();
  postResult(IMinigameScreen::PlayResult{20, "seven"});
  Wait(0.4f);
  games.Back();
  Wait(0.6f);
  Open();
  EXPECT_THAT(Symbols(), testing::ElementsAre(0, 0, 0));
  EXPECT_FALSE(IsShown("exit"));
  for (int reel = 0; reel < 3; ++reel) TapMachine();
  Wait(1.7f);
  EXPECT_THAT(Symbols(), testing::ElementsAre(7, 7, 7));
}

TEST_F(JackpotTest, RemembersThatThePlayerWantsSilence) {
  Open();
  EXPECT_TRUE(IsHeard());
  Tap(Get("mute"));
  IsHeard();  // it fades within a moment
  EXPECT_FALSE(IsHeard());
  jackpot.reset();
  Build();
  Open();
  TapMachine();
  EXPECT_FALSE(IsHeard());
  EXPECT_FALSE(IsShown("mute"));
  Tap(Get("unmute"));
  EXPECT_TRUE(IsHeard());
  EXPECT_EQ(settings->GetInt("jackpot.mute", -1), 0);
}

TEST_F(JackpotTest, AGameMayBeBuiltWhenItIsPlayed) {
  jackpot.reset();
  int built = 0;
  LazyMinigame late("late", [&] {
    std::string error;
    ++built;
    return Jackpot::Create(canvas->Root(), {*canvas, texts, mixer, *settings, random}, error);
  });
  LazyMinigame broken("broken", [] { return nullptr; });
  Minigames all;
  all.Register(late);
  all.Register(broken);
  all.SetPoints(120);
  all.SetAvailable(true);
  EXPECT_EQ(built, 0);
  for (int i = 0; i < 2; ++i) all.StartGame("late", {});
  EXPECT_EQ(built, 1);
  EXPECT_TRUE(IsShown("available"));
  EXPECT_EQ(TextOf("points"), "120");

  bool isClosed = false;
  all.StartGame("broken", {.onExit = [&] { isClosed = true; }});
  EXPECT_TRUE(isClosed);
  EXPECT_FALSE(all.IsPlaying());
}

TEST_F(JackpotTest, OneGameOfEachName) {
  std::string error;
  const auto second = Jackpot::Create(canvas->Root(), {*canvas, texts, mixer, *settings, random}, error);
  int errors = 0;
  const auto sink = Log::SetSink([&](Log::Level, std::string_view) { ++errors; });
  games.Register(*second);
  Log::SetSink(sink);
  EXPECT_EQ(errors, 1);
  EXPECT_THAT(games.GetNames(), testing::ElementsAre("slot"));
  games.StartGame("cards", {});
  games.StartGame("", {});
  EXPECT_FALSE(games.IsPlaying());
}

}  // namespace
}  // namespace Plotvane
