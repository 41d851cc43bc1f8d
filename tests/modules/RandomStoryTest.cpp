#include <algorithm>
#include <cstdlib>
#include <random>
#include <sstream>
#include <utility>

#include <gtest/gtest.h>

#include "NullUiHost.h"
#include "engine/CommandEffects.h"
#include "modules/Content.h"
#include "modules/General.h"
#include "story/commands/General.h"
#include "story/commands/Scene2D.h"

namespace Plotvane {
namespace {

namespace UI = Commands::UI;
using Commands::Scene2D::SetObjectClickable;

/// Random numbers that depend only on the seed.
class Random {
 public:
  explicit Random(unsigned seed) : generator(seed) {}

  /// Returns a number from 0 to `count` - 1.
  int Below(int count) { return static_cast<int>(generator() % static_cast<unsigned>(count)); }
  /// Returns true with a probability of 1 / `count`.
  bool OneIn(int count) { return Below(count) == 0; }

 private:
  std::mt19937 generator;
};

constexpr int StateCount = 4;

std::string StateId(int state) {
  return "state" + std::to_string(state);
}

/// Generates the commands of one state.
///
/// The state has several segments. Each starts with a text or an assignment, continues with some more, and
/// ends with a command that leads to a later segment or to another state.
class StateGenerator {
 public:
  StateGenerator(Random& random, int state)
      : random(random), state(state), segmentCount(2 + random.Below(5)) {}

  CommandList Generate() {
    for (int segment = 0; segment < segmentCount; ++segment) {
      segmentStart = segmentEnd;
      AddFirstCommand(segment);
      for (int i = random.Below(4); i > 0; --i) AddTextOrAssignment();
      AddLastCommand(segment);
    }
    return commands;
  }

 private:
  std::string SegmentId(int segment) const { return StateId(state) + "." + std::to_string(segment); }

  /// Unlike `Command::NewId`, this gives a command the same id in every run of a seed.
  std::string NewId() { return StateId(state) + "/" + std::to_string(++idCount); }

  /// Returns the id of a later segment or of any state.
  std::string RandomTarget(int segment) {
    const int laterSegments = segmentCount - segment - 1;
    if (laterSegments == 0 || random.OneIn(6)) return StateId(random.Below(StateCount));
    const int skippedSegments = random.OneIn(3) ? random.Below(laterSegments) : 0;
    return SegmentId(segment + 1 + skippedSegments);
  }

  /// Adds a command at a random time of the current segment.
  template <class Kind>
  std::shared_ptr<Kind> Add(std::shared_ptr<Kind> command) {
    command->startTime = segmentStart + 0.25f * static_cast<float>(random.Below(4));
    segmentEnd = std::max(segmentEnd, command->startTime);
    commands.push_back(command);
    return command;
  }
  template <class Kind>
  std::shared_ptr<Kind> Add() {
    const auto command = std::make_shared<Kind>();
    command->id = NewId();
    return Add(command);
  }

  void AddFirstCommand(int segment) {
    const auto text = Add<UI::Text>();
    text->id = SegmentId(segment);
    text->text = "<variable a/> at " + text->id;
    text->startTime = segmentStart;
    if (random.OneIn(3)) commands.back() = MakeAssignment(text->id, segmentStart);
  }

  void AddTextOrAssignment() {
    if (random.OneIn(3)) {
      const auto text = Add<UI::Text>();
      text->text = "text " + text->id;
    } else if (random.OneIn(5)) {
      Add<UI::HideText>();
    } else {
      Add(MakeAssignment(NewId(), 0));
    }
  }

  void AddLastCommand(int segment) {
    const bool isLastSegment = segment + 1 == segmentCount;
    switch (random.Below(9)) {
      case 0:
        Add<Commands::Jump>()->nextID = RandomTarget(segment);
        break;
      case 1:
        AddCondition(segment);
        break;
      case 2:
        AddOptions();
        AddWait(segment);
        break;
      case 6:
        // The story can't continue after a pop-up if no segment follows.
        if (isLastSegment) {
          AddWait(segment);
        } else {
          Add<UI::Popup>();
        }
        break;
      case 7:
        AddYesNoQuestion(segment);
        break;
      case 8:
        Add<SetObjectClickable>()->nextID = RandomTarget(segment);
        Add<UI::WaitInput>();
        break;
      default:
        AddWait(segment);
    }
    commands.back()->startTime = std::max(commands.back()->startTime, segmentEnd);
  }

  void AddCondition(int segment) {
    const auto condition = Add<Commands::Condition>();
    condition->condition = "a > " + std::to_string(random.Below(4));
    condition->nextID = RandomTarget(segment);
    condition->elseID = RandomTarget(segment);
  }

  void AddOptions() {
    for (const char* condition : {"b > 2", ""}) {
      const auto option = Add<UI::Choice>();
      option->condition = condition;
      // Options must lead to another state: players who select one skip the rest of the segment.
      option->nextID = StateId(random.Below(StateCount));
      option->startTime = segmentEnd;
    }
  }

  void AddWait(int segment) { Add<UI::WaitInput>()->nextID = RandomTarget(segment); }

  void AddYesNoQuestion(int segment) {
    const auto question = Add<UI::PopupYesNo>();
    question->nextYesID = RandomTarget(segment);
    question->nextNoID = StateId(random.Below(StateCount));
  }

  std::shared_ptr<Commands::Expression> MakeAssignment(const std::string& id, float time) {
    const auto assignment = std::make_shared<Commands::Expression>();
    assignment->id = id;
    assignment->startTime = time;
    const std::string variable(1, static_cast<char>('a' + random.Below(3)));
    const bool isIncrement = !random.OneIn(2);
    assignment->expression =
        isIncrement ? variable + "++" : variable + " = " + std::to_string(random.Below(4));
    return assignment;
  }

  Random& random;
  int state;
  int segmentCount;
  int idCount = 0;
  CommandList commands;
  float segmentStart = 0;
  float segmentEnd = 0;
};

std::shared_ptr<Chapter> GenerateChapter(unsigned seed) {
  Random random(seed);
  auto chapter = std::make_shared<Chapter>(Chapter{.id = "chapter", .states = {}});
  for (int state = 0; state < StateCount; ++state) {
    chapter->states.push_back({.id = StateId(state), .commands = StateGenerator(random, state).Generate()});
  }
  return chapter;
}

std::string Describe(const Command& command) {
  if (auto* text = dynamic_cast<const UI::Text*>(&command)) return "show \"" + text->text + "\"";
  if (dynamic_cast<const UI::HideText*>(&command)) return "hide text";
  if (auto* assignment = dynamic_cast<const Commands::Expression*>(&command)) return assignment->expression;
  if (dynamic_cast<const UI::Popup*>(&command)) return "pop-up";
  if (auto* question = dynamic_cast<const UI::PopupYesNo*>(&command))
    return "question, yes > " + *question->nextYesID + ", no > " + *question->nextNoID;
  if (auto* wait = dynamic_cast<const UI::WaitInput*>(&command))
    return "wait > " + wait->nextID.value_or("none");
  if (auto* object = dynamic_cast<const SetObjectClickable*>(&command))
    return "clickable object > " + *object->nextID;
  if (auto* option = dynamic_cast<const UI::Choice*>(&command))
    return "option " + option->condition + " > " + *option->nextID;
  if (auto* jump = dynamic_cast<const Commands::Jump*>(&command)) return "jump > " + *jump->nextID;
  if (auto* condition = dynamic_cast<const Commands::Condition*>(&command))
    return condition->condition + " > " + *condition->nextID + ", else > " + *condition->elseID;
  return "";
}

/// Returns one line per command: its time, its id and what it does.
std::string Describe(const Chapter& chapter) {
  std::ostringstream out;
  for (const Chapter::CommandState& state : chapter.states) {
    for (const CommandPtr& command : state.commands) {
      out << command->startTime << " " << command->id << ": " << Describe(*command) << "\n";
    }
  }
  return out.str();
}

/// Simulates a clickable object in the scene, which handles the taps that no other module has handled.
struct ClickableObject : Engine::Module, Engine::InputHandler {
  explicit ClickableObject(Engine& engine) : engine(engine) {
    effects.RegisterEffect<SetObjectClickable>(
        CommandEffects::RunPolicy::Always,
        [this](const SetObjectClickable& command) { target = command.nextID; });
  }
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.TryAddToTimeline(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override { target.reset(); }
  bool IsBlockingInput() override { return false; }
  bool OnInput(int, int, int, int) override {
    if (target) engine.ReportDecisionAndJump(std::exchange(target, std::nullopt));
    return true;
  }

  Engine& engine;
  CommandEffects effects;
  /// The command or state to which a tap on the object leads. Without a value, the object isn't clickable.
  Engine::JumpTarget target;
};

enum class PlayStyle {
  /// Responds only when the story has stopped.
  Waits,
  /// Taps in every frame.
  Taps,
  /// Taps in every frame and restarts the application after each step.
  Restarts,
};

/// Plays a chapter and records the visible text and the variables whenever the story continues.
class SimulatedPlayer : NullUiHost, Content::IListener {
 public:
  SimulatedPlayer(std::shared_ptr<Chapter> chapter, PlayStyle style)
      : chapter(std::move(chapter)), style(style) {}

  /// Returns the records. Stops after a number of steps, or when nothing happens any more.
  std::vector<std::string> Play() {
    constexpr std::size_t MaxSteps = 40;
    constexpr int MaxIdleFrames = 200;
    constexpr float SecondsPerFrame = 0.1f;
    StartEngine({}, {});
    int idleFrames = 0;
    while (records.size() < MaxSteps && idleFrames < MaxIdleFrames) {
      const std::size_t previousSteps = records.size();
      engine->StepFrame({.seconds = SecondsPerFrame});
      if (style != PlayStyle::Waits || HasStoryStopped()) Respond();
      const bool hasContinued = records.size() != previousSteps;
      idleFrames = hasContinued ? 0 : idleFrames + 1;
      if (style == PlayStyle::Restarts && hasContinued) StartEngine(savedPosition, savedVariables);
    }
    return records;
  }

 private:
  void StartEngine(const Engine::JumpTarget& position, const Engine::Variables& variables) {
    if (content) content->SetUiHost(nullptr);
    ClearQuestions();
    CloseDialogs();
    engine = std::make_unique<Engine>();
    content = std::make_shared<Content>(*engine);
    content->SetUiHost(this);
    content->SetListener(this);
    engine->onDecision = [this](const Engine::JumpTarget& next) { RecordStep(next); };
    engine->RegisterModule(std::make_shared<General>(*engine));
    engine->RegisterModule(content, false, -100);
    object = std::make_shared<ClickableObject>(*engine);
    engine->RegisterModule(object);
    engine->SetChapter(chapter);
    engine->GetVariables() = variables;
    engine->Load(position);
  }

  bool HasQuestion() const { return !options.empty() || !dialogActions.empty(); }

  /// Whether the story continues only if the player does something.
  bool HasStoryStopped() const {
    const bool canRespond = content->IsWaitingForTap() || object->target || HasQuestion();
    return canRespond && content->IsWaitingForPlayer() && engine->Timeline().GetRemaining() == 0;
  }

  void Respond() {
    if (!HasQuestion()) return engine->QueueTap();
    // Answer one frame later: players have to see a question first.
    const bool isNewQuestion = !hasSeenQuestion;
    hasSeenQuestion = true;
    if (isNewQuestion) return;
    if (dialogActions.empty()) {
      SelectFirstOption();
    } else {
      AnswerDialog();
    }
  }

  void SelectFirstOption() {
    // Call a copy: selecting an option clears the list.
    const Action select = options.front();
    select();
  }

  void AnswerDialog() {
    hasSeenQuestion = false;
    // Alternate between yes and no.
    const Action answer = dialogActions[records.size() % dialogActions.size()];
    dialogActions.clear();
    answer();
  }

  /// Saves the progress and records what the player sees.
  void RecordStep(const Engine::JumpTarget& next) {
    savedPosition = next;
    savedVariables = engine->GetVariables();
    std::ostringstream record;
    record << (isTextBoxVisible ? text : "no text") << ", then " << next.value_or("none");
    for (const auto& [name, value] : savedVariables) record << ", " << name << " = " << value;
    records.push_back(record.str());
  }

  void OnInput(const Engine::JumpTarget& next) override { RecordStep(next); }
  void OnContinueAfterYesNoDialog(const std::string& next) override { RecordStep(next); }
  bool OnChoice(const std::string& /*commandId*/, const std::string& next,
                const std::string& /*purchaseId*/) override {
    RecordStep(next);
    return true;
  }

  void SetTextBoxVisible(bool visible) override { isTextBoxVisible = visible; }
  void SetText(const std::string&, const std::string& newText) override { text = newText; }
  void ClearQuestions() override {
    options.clear();
    hasSeenQuestion = false;
  }
  void AddQuestion(const std::string& /*optionText*/, const std::string& /*purchaseID*/,
                   Action onChoice) override {
    options.push_back(std::move(onChoice));
  }
  void CloseDialogs() override { dialogActions.clear(); }
  void ShowMessage(const std::string& /*title*/, const std::string& /*text*/, Action onClose) override {
    dialogActions = {std::move(onClose)};
  }
  void ShowYesNoModal(const std::string& /*title*/, const std::string& /*text*/, Action onYes,
                      Action onNo) override {
    dialogActions = {std::move(onYes), std::move(onNo)};
  }

  std::shared_ptr<Chapter> chapter;
  PlayStyle style;
  std::unique_ptr<Engine> engine;
  std::shared_ptr<Content> content;
  std::shared_ptr<ClickableObject> object;
  std::vector<Action> options;
  std::vector<Action> dialogActions;
  bool hasSeenQuestion = false;
  std::string text;
  bool isTextBoxVisible = false;
  Engine::JumpTarget savedPosition;
  Engine::Variables savedVariables;
  std::vector<std::string> records;
};

/// Returns a description of the first difference, or an empty string if there is none.
std::string Compare(const std::vector<std::string>& expected, const std::vector<std::string>& actual) {
  const auto [expectedStep, actualStep] = std::ranges::mismatch(expected, actual);
  if (expectedStep == expected.end() && actualStep == actual.end()) return "";
  std::ostringstream difference;
  difference << "Step " << expectedStep - expected.begin() + 1
             << "\nexpected: " << (expectedStep == expected.end() ? "the end" : *expectedStep)
             << "\nactual:   " << (actualStep == actual.end() ? "the end" : *actualStep);
  return difference.str();
}

/// The environment variable PLOTVANE_SEEDS sets the number of random stories.
TEST(RandomStoryTest, PlayersSeeSameStoryWhetherTheyWaitTapOrRestart) {
  const char* const seedSetting = std::getenv("PLOTVANE_SEEDS");
  const unsigned seedCount = seedSetting ? static_cast<unsigned>(std::atoi(seedSetting)) : 100;
  for (unsigned seed = 0; seed < seedCount; ++seed) {
    const std::shared_ptr<Chapter> chapter = GenerateChapter(seed);
    const std::vector<std::string> expected = SimulatedPlayer(chapter, PlayStyle::Waits).Play();
    for (const PlayStyle style : {PlayStyle::Taps, PlayStyle::Restarts}) {
      const std::string difference = Compare(expected, SimulatedPlayer(chapter, style).Play());
      ASSERT_EQ(difference, "") << "Seed " << seed << ": a player who "
                                << (style == PlayStyle::Taps ? "taps all the time"
                                                             : "restarts after each step")
                                << " must see the same as one who waits.\n"
                                << Describe(*chapter);
    }
  }
}

}  // namespace
}  // namespace Plotvane
