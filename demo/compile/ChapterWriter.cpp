#include "ChapterWriter.h"

#include <algorithm>

#include "Letters.h"
#include "Ways.h"
#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

using namespace std::string_literals;

/// How a game of beats looks in this story.
constexpr const char* BeatLook =
    "width=640 height=110 markX=150 markImg=pictures/beat-mark.webp bkgImg=pictures/beat-bar.webp "
    "frameColor=0.96,0.92,0.82,1 framePassColor=1,0.71,0.36,1 frameFailColor=0.35,0.42,0.6,1 frames=";

template <class... Kinds>
bool IsAny(const Command& command) {
  return (dynamic_cast<const Kinds*>(&command) || ...);
}

bool IsChoice(const Line& line) {
  return line.text[0] == '?';
}

}  // namespace

Chapter ChapterWriter::Write() {
  Chapter chapter;
  chapter.id = script.file.stem();
  if (script.sections.size() == 1)
    throw Mistake("This chapter has no part: write == NAME").At(script.file, 1);
  script.CheckParts();
  // Each part begins anew, whatever went wrong before.
  Mistakes mistakes;
  for (const Section& section : script.sections) {
    if (section.name.empty()) continue;
    state = &chapter.states.emplace_back();
    state->id = chapter.id + "." + section.name;
    mistakes.Note([&] { WritePart(section); });
  }
  mistakes.Tell();
  for (std::size_t i = 2; i < script.sections.size(); ++i) {
    if (!reached.contains(script.sections[i].name))
      Remind(script.sections[i].lines.front(), "Nobody comes to this part: no line leads there");
  }
  CheckWays(chapter, script);
  if (const Section* endless = FindEndless(chapter, script))
    Remind(endless->lines.front(), "Nobody gets from here to the end of the chapter: > UI.ChapterEnd");
  return chapter;
}

void ChapterWriter::WritePart(const Section& section) {
  part = {};
  if (section.lines.empty())
    throw Mistake(script.file.string() + ": The part \"" + section.name + "\" is empty");
  script.At(section.lines.front(), [&] {
    if (!section.lines.front().text.starts_with("stage "))
      throw Mistake("A part begins with its place: stage NAME");
  });
  for (std::size_t i = 0; i < section.lines.size(); ++i) {
    const Line& line = section.lines[i];
    const bool beforeChoice = i + 1 < section.lines.size() && IsChoice(section.lines[i + 1]);
    script.At(line, [&] {
      const std::size_t written = state->commands.size();
      WriteLine(line, beforeChoice);
      if (!line.translations.empty() && readLine != &line)
        throw Mistake("Nothing is to be read here that could be translated");
      for (std::size_t at = written; at < state->commands.size(); ++at)
        story.Check(*state->commands[at], memory);
    });
  }
  const bool isLast = &section == &script.sections.back();
  if (part.openWait && !isLast) part.openWait->nextID = StateId((&section + 1)->name);
  const auto isTouch = [](const CommandPtr& command) {
    return IsAny<Commands::Scene2D::SetObjectClickable>(*command);
  };
  const bool goesOnByTap =
      !state->commands.empty() && IsAny<Commands::UI::WaitInput, Commands::Content>(*state->commands.back());
  // A tap also leads past what can be touched.
  if (std::ranges::any_of(state->commands, isTouch) && (isLast || !goesOnByTap)) return;
  if (part.isChoosing) script.At(section.lines.back(), [&] { CheckChoices(section.lines.back()); });
  if (part.isOver || part.isChoosing) return;
  if (isLast) {
    script.At(section.lines.back(),
              [] { throw Mistake("Nothing follows this: end the chapter with > UI.ChapterEnd"); });
  }
  const std::string next = StateId((&section + 1)->name);
  // Behind a popup nothing waits for a tap, and behind what only moves nobody would know where to tap.
  if (!goesOnByTap) {
    part.now = std::max(part.now, part.busyUntil);
    script.At(section.lines.back(), [&] { Add<Commands::Jump>().nextID = next; });
  }
}

void ChapterWriter::WriteLine(const Line& line, bool beforeChoice) {
  if (IsChoice(line)) return WriteChoice(line);
  std::string_view rest = line.text;
  const std::string_view word = TakeWord(rest);
  if (std::ranges::count(Languages, word) > 0) throw Mistake("A translation stands indented below its line");
  if (word == ">") {
    if (!WriteSign(line)) WriteCommand(Plain(rest));
    return;
  }
  if (word == "stage") return WriteStage(rest);
  if (word == "cast") return WriteCast(rest);
  if (word == "enter") return WriteEntrance(rest);
  if (word == "leave") return WriteExit(rest);
  if (word == "walk") return WriteWalk(rest);
  if (word == "show") return WriteShow(rest);
  if (word == "hide") return WriteHide(rest);
  if (word == "title") return WriteTitle(line);
  if (word == "touch") return WriteTouch(rest);
  if (word == "taps" || word == "beats") return WriteGame(word, rest);
  if (word == "popup" || word == "yesno") return WritePopup(line);
  if (word == "effect") {
    return WriteCommand(
        "Scene2D.Particles path=effects/effects.json atlasPath=effects/atlas.json layer=cast emitter=" +
        std::string(rest));
  }
  if (word == "pause") {
    // A tap leads to the next command: the pause needs one where it begins, and nothing is to be read in it.
    if (part.isRead) Add<Commands::UI::HideText>();
    part.now += Number(rest);
    return;
  }
  if (word == "do") {
    Add<Commands::Expression>().expression = rest;
    return;
  }
  if (word == "->") return WriteJump(rest);
  if (word == "if") return WriteBranch(rest);

  const auto colon = line.text.find(':');
  if (colon == std::string::npos) {
    throw Mistake("There is no line that begins with \"" + std::string(word) +
                  "\"; to say something, write NAME: TEXT");
  }
  std::string_view who = std::string_view(line.text).substr(0, colon);
  const bool onlyShown = who == "text";
  const std::string_view speaker = onlyShown ? std::string_view() : TakeWord(who);
  if (!who.empty() && !onlyShown) SetFace(speaker, who);
  WriteText(speaker, line, colon + 1, !onlyShown && !beforeChoice);
}

void ChapterWriter::WriteStage(std::string_view name) {
  const Section* stage = story.stages.Find(name);
  if (!stage) throw Mistake("There is no stage \"" + std::string(name) + "\"");
  for (const Line& line : stage->lines) story.stages.At(line, [&] { WriteLine(line, false); });
}

// --- Where the story goes on

void ChapterWriter::WriteJump(std::string_view text) {
  const auto by = text.find(" by ");
  const std::string target = StateId(text.substr(0, by));
  part.now = std::max(part.now, part.busyUntil);
  if (by != text.npos) ChangePlace(text.substr(0, by), text.substr(by + 4));
  Add<Commands::Jump>().nextID = target;
}

void ChapterWriter::WriteBranch(std::string_view text) {
  const char* usage = "if CONDITION -> NAME else NAME";
  const Fork fork = ReadFork(text, usage);
  if (fork.head.empty()) throw Mistake("Write: "s + usage);
  auto& branch = Add<Commands::Condition>();
  branch.condition = fork.head;
  branch.nextID = StateId(fork.first);
  branch.elseID = StateId(fork.other);
}

ChapterWriter::Fork ChapterWriter::ReadFork(std::string_view text, const char* usage) const {
  const auto arrow = text.find("->"), otherwise = text.rfind(" else ");
  if (arrow == text.npos || otherwise == text.npos || otherwise < arrow) throw Mistake("Write: "s + usage);
  const std::string_view first = text.substr(arrow + 2, otherwise - arrow - 2);
  return {std::string(Trimmed(text.substr(0, arrow))), std::string(Trimmed(first)),
          std::string(Trimmed(text.substr(otherwise + 6)))};
}

/// "12 time=5 -> wound else slack"
void ChapterWriter::WriteGame(std::string_view command, std::string_view text) {
  const Fork fork = ReadFork(text, "taps 12 time=5 -> WON else LOST, or beats 9 speed=200 -> WON else LOST");
  const std::string ways = " nextID=" + fork.first + " failID=" + fork.other;
  if (command == "taps") return WriteCommand("QTE.Count count=" + fork.head + ways);
  std::string_view more = fork.head;
  std::string frames;
  int beats = 0;
  if (!SetFromText(ValueTypeOf<int>(), &beats, TakeWord(more), story.types) || beats < 1)
    throw Mistake("Write how many beats there are: beats 9 speed=200 -> WON else LOST");
  for (; beats > 0; --beats) frames += "pictures/beat-bell.webp"s + (beats > 1 ? "," : "");
  WriteCommand("QTE.Rythm "s + BeatLook + frames + " " + std::string(more) + ways);
}

// --- Commands as the player knows them

void ChapterWriter::WriteCommand(std::string_view text) {
  const std::string name(TakeWord(text));
  const RecordType* type = story.types.Find("Plotvane.Player.Commands." + name);
  if (!type) throw Mistake("There is no command \"" + name + "\"");
  const std::shared_ptr<void> made = type->create();
  const CommandPtr command(made, dynamic_cast<Command*>(type->asRecord(made.get())));
  const float start = part.now;
  float lasts = 0;
  while (!text.empty()) {
    const std::string_view word = TakeWord(text);
    const auto equals = word.find('=');
    const std::string_view field = word.substr(0, equals);
    if (word == "after") {
      part.now = part.busyUntil;
      continue;
    }
    if (equals == word.npos || field.empty())
      throw Mistake("Write: NAME=VALUE, without blanks, not \"" + std::string(word) + "\"");
    std::string value(word.substr(equals + 1));
    // Only where it leads may be absent in a command.
    const RecordType::Member* member = type->Find(field);
    if (member && member->type->kind == ValueType::Kind::Optional) value = StateId(value);
    SetMember(*type, made.get(), field, value, story.types);
    if (field == "time") lasts = Number(value);
    if (field == "startTime") part.now = Number(value);
  }
  // Without a target a tap leads on, and a thing can't be touched.
  const bool isWhole = IsAny<Commands::UI::WaitInput, Commands::Scene2D::SetObjectClickable>(*command);
  if (!isWhole && std::ranges::count(command->Targets(), std::optional<std::string>()) > 0)
    throw Mistake("This leaves open where the story goes on");
  const bool waits = IsAny<InteractiveCommand>(*command);
  if (waits) part.now = std::max(part.now, part.busyUntil);
  // A game's time is no movement.
  part.moveEnd = waits ? part.now : part.now + lasts;
  part.busyUntil = std::max(part.busyUntil, part.moveEnd);
  Put(command);
  part.now = waits ? part.now : start;
  if (waits) EndBeat();
}

void ChapterWriter::Put(CommandPtr command) {
  namespace UI = Commands::UI;
  namespace QTE = Commands::QTE;
  const Command& added = *command;
  if (part.isOver) throw Mistake("Nobody comes here: the part ends with the line before");
  if (part.isChoosing && !IsAny<UI::Choice>(added)) throw Mistake("Options stand at the end of a part");
  if (part.now < part.lastWait)
    throw Mistake("The player leaves this out: it lies before the last tap, but stands behind it");
  if (IsAny<UI::EpisodeEnd>(added)) throw Mistake("Nothing follows that: write UI.ChapterEnd");
  if (IsAny<QTE::Count, QTE::Rythm>(added) && !part.isAnnounced)
    throw Mistake(
        "A game needs a popup before it in the same part: it ends auto mode, and a restart begins there");

  if (part.now < part.readAt && IsAny<UI::Text, UI::HideText, UI::ChapterEnd, UI::JumpToChapter,
                                      Commands::Content, Commands::Jump, Commands::Condition>(added)) {
    throw Mistake(
        "A text is gone here before anybody has read it: begin it with : instead of text:, or write "
        "pause 2 behind it");
  }
  if (IsAny<InteractiveCommand, Commands::Scene2D::SetObjectClickable>(added)) part.readAt = 0;

  if (const auto* add = dynamic_cast<const Commands::Scene2D::AddObject*>(&added))
    part.objects[add->objectID] = add->descriptionID;
  if (const auto* move = dynamic_cast<const Commands::Scene2D::MoveObjectXY*>(&added))
    part.places[move->objectID] = {std::to_string(move->x), std::to_string(move->y),
                                   std::to_string(move->scale)};
  if (const auto* camera = dynamic_cast<const Commands::Scene2D::MoveCameraXY*>(&added))
    part.cameraX = camera->x;
  if (const auto* camera = dynamic_cast<const Commands::Scene2D::MoveCameraID*>(&added))
    part.cameraX = Number(part.places[camera->targetID].x) - story.width / 2 +
                   story.names.AnchorX(camera->targetID, camera->anchor, part.objects);
  if (const RecordType* type = story.types.Find(typeid(added)))
    story.assets.FilesOf(*type, dynamic_cast<const void*>(&added));
  story.names.Check(added, part.objects);

  auto* wait = dynamic_cast<UI::WaitInput*>(command.get());
  part.isOver =
      (wait && wait->nextID) || IsAny<Commands::Jump, Commands::Condition, UI::PopupYesNo, UI::ChapterEnd,
                                      UI::JumpToChapter, QTE::Count, QTE::Rythm>(added);
  part.isChoosing = IsAny<UI::Choice>(added);
  if (IsAny<InteractiveCommand, Commands::Content>(added)) part.isAnnounced = IsAny<UI::Popup>(added);

  if (IsAny<Commands::Content, UI::WaitInput>(added)) part.isRead = true;
  if (IsAny<UI::Text, UI::HideText, UI::Choice>(added)) part.isRead = false;

  Store(command);
  if (IsAny<Commands::Scene2D::Particles>(added)) part.effects.push_back("particle_" + added.id);
  if (IsAny<Commands::Scene2D::Video>(added)) part.effects.push_back("video_" + added.id);
  part.openWait = wait && !wait->nextID ? wait : nullptr;
}

void ChapterWriter::Store(CommandPtr command) {
  command->id = state->id + "." + std::to_string(++part.count);
  command->startTime = part.now;
  if (auto* wait = std::exchange(part.openWait, nullptr)) wait->nextID = command->id;
  state->commands.push_back(std::move(command));
}

void ChapterWriter::EndBeat() {
  part.lastWait = std::max(part.now, part.busyUntil);
  part.now = part.beatStart = part.lastWait + 0.01f;
}

std::string ChapterWriter::StateId(std::string_view name) {
  if (name.empty()) throw Mistake("The name of a part is missing here");
  if (!script.Find(name)) throw Mistake("There is no part \"" + std::string(name) + "\" in this chapter");
  reached.emplace(name);
  return script.file.stem().string() + "." + std::string(name);
}

}  // namespace Plotvane::Compile
