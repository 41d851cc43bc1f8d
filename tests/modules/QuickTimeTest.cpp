/*
 * Plays press-counting and rhythm games through a real engine with simulated input and compares
 * the story state reached afterwards with the expected one. Start puts a command into a small
 * chapter and loads it, Play feeds frames until the story has left "game", and Running gives
 * access to the game in between. The decision that the engine reports is kept and must match the
 * state that the story reaches. Tests that need special input or their own chapter step the engine
 * directly.
 */
#include <functional>

#include <gtest/gtest.h>

#include "RunFramesUntil.h"
#include "modules/General.h"
#include "modules/QuickTime.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/commands/General.h"

namespace Plotvane {
namespace {

using Commands::QTE::Count;
using Commands::QTE::Rythm;
using Outcome = RhythmGame::Outcome;

// At this length, 15 frames make up about half a second and 30 about a whole one.
constexpr float FrameTime = 1.f / 30;

/// A chapter whose first state holds one game that leads to the state "won" or "lost".
struct QuickTimeTest : testing::Test {
  template <class Command>
  void Start(std::shared_ptr<Command> command) {
    command->nextID = "won";
    command->failID = "lost";
    // The module is registered before the chapter is loaded, since the game must already be
    // running when the preparation ends.
    engine.RegisterModule(games);
    auto chapter = std::make_shared<Chapter>();
    chapter->states = {{"game", {command}}, {"won", {}}, {"lost", {}}};
    engine.SetChapter(chapter);
    engine.Load(std::nullopt);
    EXPECT_TRUE(RunFramesUntil(
        scheduler, [&] { return !engine.IsPreparing(); }, 0));
    EXPECT_FALSE(std::holds_alternative<std::monostate>(games->CurrentGame()));
    // Set only after loading, so that what is kept comes from the frames played afterwards.
    engine.onDecision = [this](const Engine::Target& target) { kept = target; };
  }

  // The type must match the current game, or std::get throws. Use the result only while that game
  // runs, because the variant holds std::monostate afterwards.
  template <class Game>
  const Game& Running() {
    return std::get<Game>(games->CurrentGame());
  }

  /// Plays until the game has decided, pressing in the frames for which `press` holds.
  std::string Play(const std::function<bool()>& press) {
    // `press` is called exactly once per frame, before the frame is stepped, so callbacks may
    // count frames. The limit turns an endless game into a failed check.
    for (int i = 0; i < 10'000 && engine.StateID() == "game"; ++i) Frame(press());
    EXPECT_TRUE(std::holds_alternative<std::monostate>(games->CurrentGame()));
    EXPECT_EQ(kept, engine.StateID());
    return engine.StateID();
  }
  void Frame(bool pressed) { engine.StepFrame({.seconds = FrameTime, .spacePressed = pressed}); }

  FileSystemResourceProvider provider{"/nowhere"};
  Scheduler scheduler;
  Workers workers{scheduler, 1};
  AudioMixer mixer;
  Media media{provider, scheduler, workers, mixer, nullptr};
  Engine engine;
  Engine::Target kept;
  // Depends on the engine and the media, which therefore have to be declared above it.
  std::shared_ptr<QuickTime> games = std::make_shared<QuickTime>(engine, media);
};

TEST_F(QuickTimeTest, CountingIsWonByEnoughPresses) {
  // The requirement is 3: exactly 3 presses win, 2 are one too few, and 50 cover each frame of the
  // game without ending it sooner.
  for (auto [presses, outcome] : {std::pair{3, "won"}, {2, "lost"}, {50, "won"}}) {
    auto count = std::make_shared<Count>();
    count->count = 3;
    count->time = 1;
    Start(count);
    int frames = 0;
    EXPECT_EQ(Play([&] { return frames++ < presses; }), outcome) << presses;
    // `frames` was increased by the callback in each frame, including those without a press, so it
    // equals the length of the game.
    EXPECT_GE(frames, 30) << "it never ends early";
  }
}

TEST_F(QuickTimeTest, OnePressCountsPerFrameAndOnlyOnTheScreen) {
  auto count = std::make_shared<Count>();
  count->time = 1;
  Start(count);
  engine.SetPaused(true);
  // Space and pointer press together here, which must add 1 and not 2. Column 99 is still on the
  // screen.
  FrameInput input{.seconds = FrameTime,
                   .screenWidth = 100,
                   .screenHeight = 100,
                   .pointerX = 99,
                   .pointerY = 0,
                   .pointerPressed = true,
                   .pointerOverUi = true,
                   .spacePressed = true};
  engine.StepFrame(input);
  // With space released, the pointer alone has to add the second press.
  input.spacePressed = false;
  engine.StepFrame(input);
  // One column further is off the screen, so this third frame must add nothing, although the
  // pointer is still pressed.
  input.pointerX = 100;
  engine.StepFrame(input);
  EXPECT_EQ(Running<CountGame>().pressCount, 2);
  EXPECT_LT(Running<CountGame>().timeLeft, 1) << "it goes on in a pause";
  EXPECT_EQ(Play([] { return false; }), "won");
  // The test paused the story and never resumed it, so the end of the game must have done that.
  EXPECT_TRUE(engine.IsPlaying());
}

TEST_F(QuickTimeTest, AGameThatEndsBehindAHoldLeadsOnAfterIt) {
  engine.RegisterModule(std::make_shared<General>(engine));
  for (const bool isHeld : {false, true}) {
    const auto count = std::make_shared<Count>();
    // With a count of 0 the game is won without input once its half second is over. Its target is
    // the assignment in the same state, so n = 1 shows that the story resumed there and did not
    // skip to "end".
    count->count = 0, count->time = 0.5f, count->nextID = "target";
    const auto assignment = std::make_shared<Commands::Expression>();
    assignment->id = "target", assignment->expression = "n = 1";
    const auto jump = std::make_shared<Commands::Jump>();
    jump->nextID = "end";
    engine.RegisterModule(games);
    engine.SetChapter(
        std::make_shared<Chapter>(Chapter{"chapter", {{"game", {count, assignment, jump}}, {"end", {}}}}));
    engine.Load(std::nullopt);
    {
      // While the hold exists, the game may end but the story must stay in "game". Leaving the
      // block releases it.
      const Engine::PauseLock hold = isHeld ? engine.PauseClock() : nullptr;
      for (int i = 0; i < 30; ++i) Frame(false);
      EXPECT_TRUE(std::holds_alternative<std::monostate>(games->CurrentGame())) << "its time runs on";
      EXPECT_EQ(engine.StateID(), isHeld ? "game" : "end");
    }
    for (int i = 0; i < 3; ++i) Frame(false);
    EXPECT_EQ(engine.StateID(), "end") << isHeld;
    EXPECT_EQ(engine.GetVariables()["n"], "1") << isHeld;
  }
}

TEST_F(QuickTimeTest, RhythmIsWonByPressingOnTheMark) {
  auto rhythm = std::make_shared<Rythm>();
  rhythm->speed = 300;
  rhythm->width = 600;
  rhythm->height = 100;
  rhythm->markX = 150;
  rhythm->frames = {"a.png", "b.png", "c.png"};
  rhythm->framePassColor.r = 0;
  /// Where the first frame is that the player can still play.
  const auto next = [&] {
    // Frames that were already hit or missed are skipped, so the result jumps to the following
    // frame once one is decided.
    for (const RhythmGame::Frame& frame : Running<RhythmGame>().frames) {
      if (frame.outcome == Outcome::Pending) return frame.x - 150;
    }
    return 1000.f;
  };

  // Two frames are played close to the mark; the third is left to pass without a press.
  Start(rhythm);
  while (Running<RhythmGame>().frames[1].outcome == Outcome::Pending) Frame(next() < 20);
  EXPECT_EQ(Running<RhythmGame>().ColorOf(Running<RhythmGame>().frames[0]).r, 0);
  EXPECT_EQ(Play([] { return false; }), "won") << "two of three";

  Start(rhythm);
  EXPECT_EQ(Play([] { return false; }), "lost") << "without a press";
  Start(rhythm);
  // This also presses at the right moments, so it shows that pressing blindly must not win.
  EXPECT_EQ(Play([] { return true; }), "lost") << "pressing all the time";
  Start(rhythm);
  // Presses only while the frame is between 100 and 130 away from the mark, well before the limit
  // of 20 that wins above.
  EXPECT_EQ(Play([&] { return next() < 130 && next() > 100; }), "lost") << "too early";

  // A default command has no frames, so there is nothing to miss and the game must count as won.
  Start(std::make_shared<Rythm>());
  EXPECT_EQ(Play([] { return false; }), "won") << "nothing to play";
}

}  // namespace
}  // namespace Plotvane
