#include <algorithm>
#include <cstdlib>
#include <random>
#include <sstream>
#include <utility>

#include <gtest/gtest.h>

#include "engine/CommandEffects.h"
#include "modules/Content.h"
#include "modules/General.h"
#include "story/commands/General.h"
#include "story/commands/Scene2D.h"

namespace Plotvane {
namespace {

namespace UI = Commands::UI;
using Commands::Scene2D::SetObjectClickable;

constexpr float FrameTime = 0.1f;
/// So many taps are worth comparing, and a story stands still that does nothing for so many frames.
constexpr int MostTaps = 40, Patience = 200;

/// A chapter by chance. Its states hold texts, assignments, branches, waits that lead on or far, options, and
/// things to touch.
class RandomStory {
 public:
  explicit RandomStory(unsigned seed) : chance(seed) {
    for (int i = 0; i < States; ++i) chapter->states.push_back({.id = StateID(i), .commands = State(i)});
  }

  /// One command a line.
  std::string Text() const {
    std::ostringstream out;
    for (const Chapter::CommandState& state : chapter->states) {
      for (const CommandPtr& command : state.commands) {
        out << command->startTime << " " << command->id << ": ";
        if (auto* text = dynamic_cast<UI::Text*>(command.get())) out << "text " << text->text;
        if (dynamic_cast<UI::HideText*>(command.get())) out << "hide";
        if (auto* set = dynamic_cast<Commands::Expression*>(command.get())) out << set->expression;
        if (dynamic_cast<UI::Popup*>(command.get())) out << "popup";
        if (auto* question = dynamic_cast<UI::PopupYesNo*>(command.get()))
          out << "question, yes > " << *question->nextYesID << ", no > " << *question->nextNoID;
        if (auto* wait = dynamic_cast<UI::WaitInput*>(command.get()))
          out << "wait > " << wait->nextID.value_or("none");
        if (auto* thing = dynamic_cast<SetObjectClickable*>(command.get()))
          out << "thing > " << *thing->nextID;
        if (auto* option = dynamic_cast<UI::Choice*>(command.get()))
          out << "option " << option->condition << " > " << *option->nextID;
        if (auto* jump = dynamic_cast<Commands::Jump*>(command.get())) out << "> " << *jump->nextID;
        if (auto* branch = dynamic_cast<Commands::Condition*>(command.get()))
          out << branch->condition << " > " << *branch->nextID << ", else " << *branch->elseID;
        out << "\n";
      }
    }
    return out.str();
  }

  std::shared_ptr<Chapter> chapter = std::make_shared<Chapter>(Chapter{.id = "chapter", .states = {}});

 private:
  static constexpr int States = 4;

  int Pick(int count) { return static_cast<int>(chance() % static_cast<unsigned>(count)); }
  static std::string StateID(int number) { return "state" + std::to_string(number); }

  /// Each segment ends with what leads on, to a later one or to any state.
  CommandList State(int number) {
    const int segments = 2 + Pick(5);
    const auto first = [&](int segment) { return StateID(number) + "." + std::to_string(segment); };
    const auto next = [&](int segment) {
      if (segment + 1 == segments || Pick(6) == 0) return StateID(Pick(States));
      return first(segment + 1 + (Pick(3) == 0 ? Pick(segments - segment - 1) : 0));
    };
    CommandList commands;
    float begin = 0, end = 0;
    const auto add = [&]<class Kind>(std::shared_ptr<Kind> command) {
      command->startTime = begin + 0.25f * static_cast<float>(Pick(4));
      end = std::max(end, command->startTime);
      commands.push_back(command);
      return command;
    };
    for (int segment = 0; segment < segments; ++segment) {
      begin = end;
      add(std::make_shared<UI::Text>())->text = "<variable a/> at " + first(segment);
      commands.back()->id = first(segment);
      commands.back()->startTime = begin;
      if (Pick(3) == 0) commands.back() = Assignment(first(segment), begin);
      for (int i = Pick(4); i > 0; --i) {
        if (Pick(3) == 0) {
          add(std::make_shared<UI::Text>())->text = Command::NewId();
        } else if (Pick(5) == 0) {
          add(std::make_shared<UI::HideText>());
        } else {
          add(Assignment(Command::NewId(), 0));
        }
      }
      // Behind a pop-up something has to follow.
      switch (const int kind = Pick(9); kind == 6 && segment + 1 == segments ? 3 : kind) {
        case 0:
          add(std::make_shared<Commands::Jump>())->nextID = next(segment);
          break;
        case 1: {
          const auto branch = add(std::make_shared<Commands::Condition>());
          branch->condition = "a > " + std::to_string(Pick(4));
          branch->nextID = next(segment), branch->elseID = next(segment);
          break;
        }
        case 6:
          add(std::make_shared<UI::Popup>());
          break;
        case 7: {
          const auto question = add(std::make_shared<UI::PopupYesNo>());
          question->nextYesID = next(segment), question->nextNoID = StateID(Pick(States));
          break;
        }
        case 8:
          add(std::make_shared<SetObjectClickable>())->nextID = next(segment);
          add(std::make_shared<UI::WaitInput>());
          break;
        case 2: {
          // Options lead to states. Whoever answers leaves out what comes behind them.
          for (int i = 0; i < 2; ++i) {
            const auto option = add(std::make_shared<UI::Choice>());
            option->condition = i == 0 ? "b > 2" : "", option->nextID = StateID(Pick(States));
            option->startTime = end;
          }
          [[fallthrough]];
        }
        default:
          add(std::make_shared<UI::WaitInput>())->nextID = next(segment);
      }
      if (commands.back()->startTime < end) commands.back()->startTime = end;
    }
    return commands;
  }

  std::shared_ptr<Commands::Expression> Assignment(const std::string& id, float time) {
    const auto command = std::make_shared<Commands::Expression>();
    command->id = id, command->startTime = time;
    const std::string name(1, static_cast<char>('a' + Pick(3)));
    command->expression = Pick(2) ? name + "++" : name + " = " + std::to_string(Pick(4));
    return command;
  }

  std::mt19937 chance;
};

/// A thing that takes a tap when nobody else does.
struct Thing : Engine::Module, Engine::InputHandler {
  explicit Thing(Engine& engine) : engine(engine) {
    effects.On<SetObjectClickable>(CommandEffects::RunPolicy::Always,
                                   [this](const SetObjectClickable& set) { target = set.nextID; });
  }
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.Apply(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override { target.reset(); }
  bool IsBlockingInput() override { return false; }
  bool OnInput(int, int, int, int) override {
    if (target) engine.JumpByDecision(std::exchange(target, std::nullopt));
    return true;
  }

  Engine& engine;
  CommandEffects effects;
  Engine::Target target;
};

/// Somebody who sits in front of the story and notes what stands there whenever it goes on.
class Reader : Content::IUiHost, Content::IListener {
 public:
  enum class Kind { Waits, Taps, Restarts };

  Reader(std::shared_ptr<Chapter> chapter, Kind kind) : chapter(std::move(chapter)), kind(kind) {}

  std::vector<std::string> Read() {
    Begin({}, {});
    int idle = 0;
    while (static_cast<int>(notes.size()) < MostTaps && idle < Patience) {
      const std::size_t before = notes.size();
      engine->StepFrame({.seconds = FrameTime});
      const bool isAsked = content->IsWaitingForTap() || thing->target || !options.empty() || !dialog.empty();
      const bool isAtRest = content->IsWaitingForPlayer() && engine->Timeline().GetRemaining() == 0;
      if (kind != Kind::Waits || (isAsked && isAtRest)) Act();
      idle = notes.size() == before ? idle + 1 : 0;
      if (kind == Kind::Restarts && notes.size() != before) Begin(place, variables);
    }
    return notes;
  }

 private:
  void Begin(const Engine::Target& at, const Engine::Variables& with) {
    if (content) content->SetUiHost(nullptr);
    ClearQuestions();
    CloseDialogs();
    engine = std::make_unique<Engine>();
    content = std::make_shared<Content>(*engine);
    content->SetUiHost(this);
    content->SetListener(this);
    engine->onDecision = [this](const Engine::Target& next) { Note(next); };
    engine->RegisterModule(std::make_shared<General>(*engine));
    engine->RegisterModule(content, false, -100);
    thing = std::make_shared<Thing>(*engine);
    engine->RegisterModule(thing);
    engine->SetChapter(chapter);
    engine->GetVariables() = with;
    engine->Load(at);
  }

  void Act() {
    // Nobody answers before the question is seen.
    if (!(options.empty() && dialog.empty()) && !std::exchange(seesQuestion, true)) return;
    if (!dialog.empty()) {
      seesQuestion = false;
      // Yes and no in turns.
      const Action answer = dialog[notes.size() % dialog.size()];
      dialog.clear();
      return answer();
    }
    if (options.empty()) return engine->QueueTap();
    const Action pick = options.front();
    pick();
  }

  void Note(const Engine::Target& next) {
    place = next, variables = engine->GetVariables();
    std::ostringstream note;
    note << (isBoxVisible ? text : "nothing") << ", then " << next.value_or("none");
    for (const auto& [name, value] : variables) note << ", " << name << " = " << value;
    notes.push_back(note.str());
  }

  void OnInput(const Engine::Target& next) override { Note(next); }
  void OnYesNoAnswer(const std::string& next) override { Note(next); }
  bool OnChoice(const std::string&, const std::string& next, const std::string&) override {
    Note(next);
    return true;
  }

  void SetTextBoxVisible(bool visible) override { isBoxVisible = visible; }
  void SetText(const std::string&, const std::string& shown) override { text = shown; }
  void SetBackgroundAlpha(float) override {}
  void CompleteTyping() override {}
  bool IsTypingDone() override { return true; }
  void SetAutoIcon(bool) override {}
  void SetReadyIcon(bool) override {}
  void ClearQuestions() override { options.clear(), seesQuestion = false; }
  void AddQuestion(const std::string&, const std::string&, Action pick) override { options.push_back(pick); }
  void CloseDialogs() override { dialog.clear(); }
  void ShowMessage(const std::string&, const std::string&, Action close) override { dialog = {close}; }
  void ShowYesNoModal(const std::string&, const std::string&, Action yes, Action no) override {
    dialog = {yes, no};
  }

  std::shared_ptr<Chapter> chapter;
  Kind kind;
  std::unique_ptr<Engine> engine;
  std::shared_ptr<Content> content;
  std::shared_ptr<Thing> thing;
  std::vector<Action> options;
  std::vector<Action> dialog;
  bool seesQuestion = false;
  std::string text;
  bool isBoxVisible = false;
  Engine::Target place;
  Engine::Variables variables;
  std::vector<std::string> notes;
};

/// Seeds can be chosen for a longer run: PLOTVANE_SEEDS=10000.
TEST(ThreeReadersTest, SeeAndRememberTheSame) {
  const char* wanted = std::getenv("PLOTVANE_SEEDS");
  const unsigned seeds = wanted ? static_cast<unsigned>(std::atoi(wanted)) : 100;
  for (unsigned seed = 0; seed < seeds; ++seed) {
    const RandomStory story(seed);
    const auto waited = Reader(story.chapter, Reader::Kind::Waits).Read();
    for (const Reader::Kind kind : {Reader::Kind::Taps, Reader::Kind::Restarts}) {
      const auto other = Reader(story.chapter, kind).Read();
      const auto [mine, theirs] = std::ranges::mismatch(waited, other);
      if (mine == waited.end() && theirs == other.end()) continue;
      ADD_FAILURE() << "Seed " << seed << (kind == Reader::Kind::Taps ? ", who taps" : ", who restarts")
                    << " at line " << mine - waited.begin() + 1
                    << "\nwaits: " << (mine == waited.end() ? "the end" : *mine)
                    << "\nother: " << (theirs == other.end() ? "the end" : *theirs) << "\n"
                    << story.Text();
      return;
    }
  }
}

}  // namespace
}  // namespace Plotvane
