/*
 * Checks how the press-counting and rhythm games run inside an engine, frame by frame, up to the
 * story state that their outcome leads to. StartGame wraps one command in a chapter of three
 * states and loads it; PlayGame then steps frames of fixed length, asking a callback whether to
 * press, until the story leaves the state "game". Several games can run in a row on the same
 * engine and module, so each round registers the module, sets a chapter and loads it, in that
 * order.
 */
#include <functional>

#include <gtest/gtest.h>

#include "RunFramesUntil.h"
#include "modules/General.h"
#include "modules/QuickTimeEvents.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/commands/General.h"

namespace Plotvane {
namespace {

using Commands::QTE::Count;
using Commands::QTE::Rythm;
using Outcome = RhythmGame::Outcome;

// A game of one second takes about 30 of these frames.
constexpr float SecondsPerFrame = 1.f / 30;

/// Plays a chapter whose first state contains one game. Its outcome leads to the state "won" or "lost".
struct QuickTimeEventsTest : testing::Test {
  // Can be called repeatedly within a test: it overwrites both targets of the command and builds a
  // new chapter, so the same command object can be played again.
  template <class Command>
  void StartGame(std::shared_ptr<Command> command) {
    command->nextID = "won";
    command->failID = "lost";
    engine.RegisterModule(quickTime);
    auto chapter = std::make_shared<Chapter>();
    chapter->states = {{"game", {command}}, {"won", {}}, {"lost", {}}};
    engine.SetChapter(chapter);
    engine.Load(std::nullopt);
    // The game has to be running as soon as the preparation is over, before the first call of
    // StepFrame.
    EXPECT_TRUE(RunFramesUntil(
        scheduler, [&] { return !engine.IsPreparing(); }, 0));
    EXPECT_TRUE(IsGameRunning());
    engine.onDecision = [this](const Engine::JumpTarget& target) { savedTarget = target; };
  }

  // Throws std::bad_variant_access if no game, or a game of another type, is current.
  template <class Game>
  const Game& CurrentGame() {
    return std::get<Game>(quickTime->CurrentGame());
  }
  bool IsGameRunning() const { return !std::holds_alternative<std::monostate>(quickTime->CurrentGame()); }

  /// Plays the game until it ends, and returns the state that follows. `shouldPress` is called in each frame.
  std::string PlayGame(const std::function<bool()>& shouldPress) {
    // Makes a game that never ends fail the checks below after about 333 seconds of game time
    // instead of hanging the test.
    constexpr int MaxFrames = 10'000;
    for (int i = 0; i < MaxFrames && engine.CurrentStateID() == "game"; ++i) PlayFrame(shouldPress());
    EXPECT_FALSE(IsGameRunning());
    EXPECT_EQ(savedTarget, engine.CurrentStateID()) << "the outcome must be saved";
    return engine.CurrentStateID();
  }
  void PlayFrame(bool isPressed) {
    engine.StepFrame({.seconds = SecondsPerFrame, .continuePressed = isPressed});
  }

  FileSystemResourceProvider provider{"/nowhere"};
  Scheduler scheduler;
  Workers workers{scheduler, 1};
  AudioMixer mixer;
  Media media{provider, scheduler, workers, mixer, nullptr};
  Engine engine;
  /// The last decision that the engine has reported to be saved.
  Engine::JumpTarget savedTarget;
  // Members are constructed in the order of their declaration, so this must stay below the engine
  // and the media that it receives.
  std::shared_ptr<QuickTimeEvents> quickTime = std::make_shared<QuickTimeEvents>(engine, media);
};

TEST_F(QuickTimeEventsTest, QuickTimeEventIsWonWithEnoughPresses) {
  for (auto [presses, outcome] : {std::pair{3, "won"}, {2, "lost"}, {50, "won"}}) {
    auto count = std::make_shared<Count>();
    count->count = 3;
    count->time = 1;
    StartGame(count);
    int frames = 0;
    // The callback is asked once per frame: with 2 presses it answers true in frames 0 and 1 and
    // false afterwards, while `frames` goes on counting how long the game lasts.
    EXPECT_EQ(PlayGame([&] { return frames++ < presses; }), outcome) << presses << " presses";
    EXPECT_GE(frames, 30) << "the game must last for its whole time";
  }
}

TEST_F(QuickTimeEventsTest, IgnoresPressesOutsideScreenAndCountsOnePerFrame) {
  auto count = std::make_shared<Count>();
  count->time = 1;
  StartGame(count);
  engine.SetPaused(true);
  // Two inputs press in the same frame, but only one press may count. The pointer is in the last
  // column of a screen that is 100 wide.
  FrameInput input{.seconds = SecondsPerFrame,
                   .screenWidth = 100,
                   .screenHeight = 100,
                   .pointerX = 99,
                   .pointerY = 0,
                   .pointerPressed = true,
                   .pointerOverUi = true,
                   .continuePressed = true};
  engine.StepFrame(input);
  // Now the pointer presses alone, which must count even over the UI and brings the count to 2.
  input.continuePressed = false;
  engine.StepFrame(input);
  // Columns run from 0 to 99, so 100 is the first position outside and the count must stay at 2.
  const float outsideScreen = 100;
  input.pointerX = outsideScreen;
  engine.StepFrame(input);
  EXPECT_EQ(CurrentGame<CountGame>().pressCount, 2);
  EXPECT_LT(CurrentGame<CountGame>().timeLeft, 1) << "the game must continue while the story is paused";
  EXPECT_EQ(PlayGame([] { return false; }), "won");
  EXPECT_TRUE(engine.IsPlaying());
}

TEST_F(QuickTimeEventsTest, ContinuesStoryAfterPauseIfTimeRanOutDuringPause) {
  engine.RegisterModule(std::make_shared<General>(engine));
  for (const bool isPaused : {false, true}) {
    SCOPED_TRACE(isPaused ? "paused" : "not paused");
    const auto count = std::make_shared<Count>();
    // Without required presses, the game is won when its time runs out, after about 15 of the 30
    // frames below. "target" is the id of a command, not of a state: the story must go on with the
    // assignment and then jump to "end".
    count->count = 0, count->time = 0.5f, count->nextID = "target";
    const auto assignment = std::make_shared<Commands::Expression>();
    assignment->id = "target", assignment->expression = "n = 1";
    const auto jump = std::make_shared<Commands::Jump>();
    jump->nextID = "end";
    engine.RegisterModule(quickTime);
    engine.SetChapter(
        std::make_shared<Chapter>(Chapter{"chapter", {{"game", {count, assignment, jump}}, {"end", {}}}}));
    engine.Load(std::nullopt);
    {
      // The lock is released at the end of this block, so the three frames after it run without a
      // pause.
      const Engine::PauseLock pause = isPaused ? engine.PauseClock() : nullptr;
      for (int i = 0; i < 30; ++i) PlayFrame(false);
      EXPECT_FALSE(IsGameRunning()) << "the game's time must run out during the pause, too";
      EXPECT_EQ(engine.CurrentStateID(), isPaused ? "game" : "end");
    }
    for (int i = 0; i < 3; ++i) PlayFrame(false);
    EXPECT_EQ(engine.CurrentStateID(), "end");
    EXPECT_EQ(engine.GetVariables()["n"], "1");
  }
}

TEST_F(QuickTimeEventsTest, RhythmGameRequiresWellTimedPresses) {
  auto rhythm = std::make_shared<Rythm>();
  rhythm->speed = 300;
  rhythm->width = 600;
  rhythm->height = 100;
  rhythm->markX = 150;
  rhythm->frames = {"a.png", "b.png", "c.png"};
  rhythm->framePassColor.r = 0;
  // Distance from the center of the hit zone to the first note that has been neither hit nor missed.
  const auto nextDistance = [&] {
    for (const RhythmGame::Note& note : CurrentGame<RhythmGame>().notes) {
      if (note.outcome == Outcome::Pending) return note.x - rhythm->markX;
    }
    // Lies above each limit used below, so nothing is pressed when no note is pending.
    return 1000.f;
  };

  // Press near the mark until the second note is decided. The third note then gets no press.
  StartGame(rhythm);
  while (CurrentGame<RhythmGame>().notes[1].outcome == Outcome::Pending) PlayFrame(nextDistance() < 20);
  // Read this before PlayGame, which ends the game that the reference belongs to.
  const RhythmGame& game = CurrentGame<RhythmGame>();
  EXPECT_EQ(game.GetNoteColor(game.notes[0]).r, 0) << "a note that was hit must have the color for that";
  EXPECT_EQ(PlayGame([] { return false; }), "won") << "two of three notes were hit";

  StartGame(rhythm);
  EXPECT_EQ(PlayGame([] { return false; }), "lost") << "no press at all";
  StartGame(rhythm);
  // Constant presses include the well-timed ones, so this is lost only if badly timed presses do
  // harm.
  EXPECT_EQ(PlayGame([] { return true; }), "lost") << "constant presses";
  StartGame(rhythm);
  EXPECT_EQ(PlayGame([&] { return nextDistance() > 100 && nextDistance() < 130; }), "lost")
      << "presses that come too early";

  StartGame(std::make_shared<Rythm>());
  EXPECT_EQ(PlayGame([] { return false; }), "won") << "a game without notes can't be lost";
}

}  // namespace
}  // namespace Plotvane
