#include <stdexcept>

#include <gmock/gmock.h>

#include "LogRecorder.h"
#include "engine/CommandHandler.h"
#include "engine/CommandListRewriter.h"
#include "engine/Engine.h"
#include "engine/Module.h"
#include "story/commands/General.h"
#include "story/commands/UI.h"

namespace Plotvane {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

template <class T = Command>
std::shared_ptr<T> Make(const std::string& id, float time) {
  auto command = std::make_shared<T>();
  command->id = id;
  command->startTime = time;
  return command;
}

/// Resource that finishes loading when the test calls `finishLoading`.
struct DelayedResource : LoadableResource<int> {
  explicit DelayedResource(std::function<void()>& finishLoading) : finishLoading(finishLoading) {}
  void Load(const ResourceKey&, std::function<void()> onLoaded) override {
    finishLoading = std::move(onLoaded);
  }
  std::function<void()>& finishLoading;
};

/// Records all calls of the engine.
struct RecordingModule : Engine::Module, Engine::InputHandler, Engine::VariablesListener {
  std::vector<std::string> events;
  std::function<void()> finishLoading;
  bool needsResource = false;
  bool blocksInput = false;
  float storyTime = 0;

  std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }

  void PrepareResources(const CommandList&, IResourceRequests& requests) override {
    if (needsResource) requests.Request<DelayedResource>({"file"}, finishLoading);
  }
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) override {
    std::string id = command->id;
    if (id == "broken") throw std::runtime_error("expected by this test");
    if (id == "marker") return false;
    timeline.AddEvent(id, command->startTime, [this, id](float) { events.push_back(id); });
    if (dynamic_cast<const InteractiveCommand*>(command.get())) timeline.AddSegment();
    return true;
  }
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override { events.push_back("start"); }
  void UpdateModule(CommandTimeline&, float seconds) override { storyTime += seconds; }
  bool IsBlockingInput() override { return blocksInput; }
  bool OnInput(int x, int y, int, int) override {
    events.push_back("tap " + std::to_string(x) + " " + std::to_string(y));
    return true;
  }
  void OnVariablesChanged(const Engine::Variables& variables) override {
    for (const auto& [name, value] : variables) events.push_back(name + "=" + value);
  }
};

struct EngineTest : testing::Test {
  Engine engine;
  std::shared_ptr<RecordingModule> module = std::make_shared<RecordingModule>();

  EngineTest() { engine.RegisterModule(module); }
  void RunFrame(FrameInput input = {}) {
    input.seconds = 1;
    input.screenWidth = input.screenHeight = 100;
    engine.StepFrame(input);
  }
  static Chapter::CommandState State(const std::string& id, std::vector<CommandPtr> commands) {
    return {.id = id, .commands = std::move(commands)};
  }
  void Play(std::vector<Chapter::CommandState> states) {
    engine.SetChapter(std::make_shared<Chapter>(Chapter{"chapter", std::move(states)}));
    module->events.clear();
  }
};

TEST_F(EngineTest, StartsPlayingAfterResourcesHaveLoaded) {
  Play({State("one", {Make("a", 0), nullptr, Make("broken", 1), Make("marker", 1), Make("b", 1.5f)})});
  module->needsResource = true;
  bool ready = false;
  engine.Load({}, [&] { ready = true; });
  engine.Jump("one");  // ignored while a state is being prepared
  for (int i = 0; i < 3; ++i) RunFrame();
  EXPECT_TRUE(engine.IsPreparing());
  EXPECT_THAT(module->TakeEvents(), IsEmpty());

  module->finishLoading();
  EXPECT_TRUE(ready);
  EXPECT_THAT(module->TakeEvents(), ElementsAre("start", "start", "a"));
  EXPECT_TRUE(engine.Timeline().HasEvent("broken"));
  EXPECT_TRUE(engine.Timeline().HasEvent("marker"));

  module->storyTime = 0;
  RunFrame();
  RunFrame();
  EXPECT_EQ(module->storyTime, 0);  // the clock stands still for two frames after a jump
  RunFrame();
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("b"));
}

TEST_F(EngineTest, SkipsStatesThatOnlyJumpToAnother) {
  engine.RegisterExtraCommand<Commands::Jump>({}, [&](auto& jump) { engine.Jump(jump.nextID); });
  const auto jump = Make<Commands::Jump>("jump", 0);
  jump->nextID = "there";
  Play({State("branch", {jump}), State("there", {Make("a", 0)})});
  module->needsResource = true;
  bool ready = false;
  engine.Load({}, [&] { ready = true; });
  EXPECT_THAT(module->TakeEvents(), ElementsAre("jump"));
  EXPECT_FALSE(ready) << "the next state is still loading";
  module->finishLoading();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("start", "start", "a"));
  EXPECT_TRUE(ready);

  const Engine::PauseLock menu = engine.PauseClock();
  engine.Jump("branch");
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), IsEmpty()) << "it must not run during a pause";
}

TEST_F(EngineTest, KeepsUnregisteredModuleAliveWhileTimelineRefersToIt) {
  Play({State("branch", {Make<Commands::Jump>("jump", 0)})});
  engine.Load({});
  engine.UnregisterModule(*module);
  const std::weak_ptr<RecordingModule> unregistered = std::exchange(module, nullptr);
  EXPECT_FALSE(unregistered.expired()) << "events of the timeline refer to the module";
}

TEST_F(EngineTest, ContinuesWhenAllPauseLocksAreReleased) {
  Play({State("one", {Make("a", 0), Make("b", 1), Make("c", 2)}), State("two", {Make("d", 0)})});
  engine.Load({});
  for (int i = 0; i < 2; ++i) RunFrame();
  module->TakeEvents();
  Engine::PauseLock menu = engine.PauseClock(), backlog = engine.PauseClock();
  menu.reset();
  for (int i = 0; i < 3; ++i) RunFrame();
  EXPECT_THAT(module->TakeEvents(), IsEmpty());
  engine.SetPaused(true);
  backlog.reset();
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), IsEmpty()) << "SetPaused is independent of pause locks";
  engine.SetPaused(false);
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("b"));

  // A state that has loaded during a pause starts after the pause.
  module->needsResource = true;
  engine.Jump("two");
  menu = engine.PauseClock();
  module->finishLoading();
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), IsEmpty());
  menu.reset();
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("start", "start", "d"));
}

TEST_F(EngineTest, WarnsAboutIgnoredCommands) {
  LogRecorder log;
  Play({State("one", {Make("a", 1), Make<InteractiveCommand>("wait", 2), Make("lost", 1), Make("b", 2)})});
  engine.Load({});
  EXPECT_THAT(log.problems, ElementsAre(AllOf(HasSubstr("State one"), HasSubstr("lost"))));
}

TEST_F(EngineTest, ResetCancelsLoadingOfState) {
  Play({State("one", {Make("a", 0)})});
  module->needsResource = true;
  bool done = false;
  engine.Load("a", [&] { done = true; });
  auto finishLoading = module->finishLoading;
  module->needsResource = false;
  Play({State("two", {Make("b", 0)})});
  engine.Load({});
  module->TakeEvents();
  finishLoading();
  EXPECT_TRUE(done);
  EXPECT_THAT(module->TakeEvents(), IsEmpty());
  EXPECT_EQ(engine.CurrentStateID(), "two");
}

TEST_F(EngineTest, CanBeDestroyedWhileLoadingResources) {
  {
    Engine other;
    other.RegisterModule(module);
    module->needsResource = true;
    other.SetCommands({Make("a", 0)});
  }
  module->finishLoading();
  EXPECT_THAT(module->TakeEvents(), IsEmpty());
}

TEST_F(EngineTest, SwitchesToNewCommandsAtNextJump) {
  Play({State("one", {Make("a", 0), Make("b", 1)})});
  engine.Load({});
  module->TakeEvents();
  bool ready = false;
  engine.SetCommands({Make("c", 0), Make<InteractiveCommand>("wait", 1), Make("d", 2)},
                     [&] { ready = true; });
  EXPECT_TRUE(ready);
  for (int i = 0; i < 5; ++i) RunFrame();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("b")) << "the previous commands continue until the jump";
  engine.Jump("d");
  EXPECT_THAT(module->TakeEvents(), ElementsAre("start", "c", "wait", "d"));
}

TEST_F(EngineTest, ResumesAtSavedCommandOutsideFirstState) {
  Play({State("one", {Make("a", 0)}),
        State("two", {Make("b", 0), Make<Commands::UI::WaitInput>("wait", 1), Make("c", 2), Make("d", 3)})});
  engine.Load("c");
  EXPECT_EQ(engine.CurrentStateID(), "two");
  EXPECT_THAT(module->TakeEvents(), ElementsAre("start", "start", "b", "wait", "c"));
}

TEST_F(EngineTest, SendsTapsToModulesUnlessBlocked) {
  FrameInput tap{.pointerX = 30.7f, .pointerY = 99, .pointerPressed = true};
  RunFrame(tap);
  EXPECT_THAT(module->TakeEvents(), ElementsAre("tap 30 99"));

  FrameInput outside = tap;
  outside.pointerY = 100;
  FrameInput overUi = tap;
  overUi.pointerOverUi = true;
  RunFrame(outside);
  RunFrame(overUi);
  module->blocksInput = true;
  RunFrame(tap);
  EXPECT_THAT(module->TakeEvents(), IsEmpty());

  module->blocksInput = false;
  engine.QueueTap();
  RunFrame(overUi);
  EXPECT_THAT(module->TakeEvents(), ElementsAre("tap -1 -1"));
}

TEST_F(EngineTest, NotifiesListenersOncePerVariableChange) {
  engine.GetVariables()["name"] = "Ann";
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("name=Ann"));
  engine.GetVariables();
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), IsEmpty());
  Commands::Expression assignment;
  assignment.expression = "n++";
  engine.ExecuteOnce(assignment);
  engine.ExecuteOnce(assignment);
  RunFrame();
  EXPECT_THAT(module->TakeEvents(), ElementsAre("n=1", "name=Ann"));
}

TEST_F(EngineTest, ReplacesVariableTagsInTexts) {
  engine.GetVariables() = {{"player", "Ann"}, {"nested", "<variable player/>"}};
  const std::pair<const char*, const char*> cases[] = {
      {"Hello <variable player/>!", "Hello Ann!"},
      {"<variable = player /> and <variable=player/>", "Ann and Ann"},
      {"Hello <variable nobody/>!", "Hello !"},
      {"<variable/><variable nested/>", "<variable player/>"},
      {"<variable player", "<variable player"},
      {"", ""},
  };
  for (auto [text, filled] : cases) EXPECT_EQ(engine.ReplaceVariables(text), filled) << text;
}

TEST_F(EngineTest, AssignsMissingPurchaseIDs) {
  auto choice = [](const std::string& key) {
    auto command = std::make_shared<Commands::UI::Choice>();
    command->purchaseID = key;
    return command;
  };
  auto first = choice(""), named = choice("mine"), second = choice(""), third = choice("");
  Play({State("one", {}), State("two", {first, named, second}), State("three", {third})});
  EXPECT_EQ(first->purchaseID, "choice_chapter_0_0");
  EXPECT_EQ(named->purchaseID, "mine");
  EXPECT_EQ(second->purchaseID, "choice_chapter_0_1");
  EXPECT_EQ(third->purchaseID, "choice_chapter_1_0");
}

TEST_F(EngineTest, RegistersOneModulePerType) {
  struct Other : Engine::Module {
    bool Apply(CommandTimeline&, const CommandPtr&, IResources&) override { return false; }
  };
  auto other = std::make_shared<Other>();
  auto newer = std::make_shared<RecordingModule>();
  engine.RegisterModule(other, false, -100);
  engine.RegisterModule(newer);
  EXPECT_THAT(engine.GetModules(), ElementsAre(other, module));
  engine.RegisterModule(newer, true);
  EXPECT_THAT(engine.GetModules(), ElementsAre(other, newer));
  Engine::PauseLock pause = engine.PauseEngine();
  RunFrame();
  engine.UnregisterModule(*other);
  EXPECT_THAT(engine.GetModules(), ElementsAre(other, newer));
  pause.reset();
  RunFrame();
  engine.UnregisterModule(*other);
  EXPECT_THAT(engine.GetModules(), ElementsAre(newer));
}

TEST_F(EngineTest, RegisteredCommandRunsOncePerStoryState) {
  struct Glow : Command {};
  int prepared = 0;
  int ran = 0;
  engine.RegisterExtraCommand<Glow>([&](Glow&) { ++prepared; }, [&](Glow&) { ++ran; });
  Play({State("one", {Make<Glow>("glow", 0), Make<Commands::UI::WaitInput>("wait", 1), Make("after", 2)})});
  engine.Load({});
  engine.Jump("after");
  engine.Jump("wait");  // replays the command
  EXPECT_EQ(prepared, 1);
  EXPECT_EQ(ran, 1);
  engine.Jump("one");
  EXPECT_EQ(ran, 2);
}

TEST(CommandListRewriterTest, SplitsContentCommandsIntoTextAndWaitCommands) {
  using Commands::Content;
  CommandList commands{Make("A", 0),
                       Make("B", 1),
                       nullptr,
                       Make<Content>("C", 2),
                       Make("D", 3),
                       Make<Content>("E", 5),
                       Make<Commands::UI::WaitInput>("F", 6),
                       Make("G", 7),
                       Make<Content>("H", 8)};
  std::vector<std::string> result;
  for (const CommandPtr& command : CommandListRewriter::Rewrite(commands, "S2")) {
    auto* wait = dynamic_cast<Commands::UI::WaitInput*>(command.get());
    bool isText = dynamic_cast<Commands::UI::Text*>(command.get()) != nullptr;
    result.push_back((isText ? "text" : command->id) + " " +
                     std::to_string(static_cast<int>(command->startTime)) +
                     (wait ? " > " + wait->nextID.value_or("none") : ""));
  }
  EXPECT_THAT(result, ElementsAre("text 0", "A 0", "B 1", "C 2 > D", "text 3", "D 3", "E 5 > F", "F 6 > none",
                                  "text 7", "G 7", "H 8 > S2"));
}

}  // namespace
}  // namespace Plotvane
