#include "ChapterWriter.h"

#include <algorithm>
#include <charconv>

#include "base/Utf.h"
#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

float ReadSeconds(std::string_view text) {
  float seconds = 0;
  std::from_chars(text.data(), text.data() + text.size(), seconds);
  return seconds;
}

bool IsChoice(const Line& line) {
  return line.text[0] == '?';
}

}  // namespace

Chapter ChapterWriter::Write() {
  Chapter chapter;
  chapter.id = script.file.stem();
  for (const Section& section : script.sections) {
    if (section.name.empty()) continue;
    state = &chapter.states.emplace_back();
    state->id = StateId(section.name);
    count = 0;
    now = busyUntil = 0;
    onStage.clear();
    placed.clear();
    for (std::size_t i = 0; i < section.lines.size(); ++i) {
      const Line& line = section.lines[i];
      try {
        WriteLine(line, i + 1 < section.lines.size() && IsChoice(section.lines[i + 1]));
      } catch (const Mistake& mistake) {
        throw Mistake(script.file.string() + ":" + std::to_string(line.number) + ": " + mistake.what());
      }
    }
  }
  return chapter;
}

void ChapterWriter::WriteLine(const Line& line, bool beforeChoice) {
  if (IsChoice(line)) return WriteChoice(line);
  std::string_view rest = line.text;
  const std::string_view word = TakeWord(rest);
  if (word == ">") return WriteCommand(rest);
  if (word == "stage") {
    const Section* stage = story.stages.Find(rest);
    if (!stage) throw Mistake("There is no stage \"" + std::string(rest) + "\"");
    for (const Line& inner : stage->lines) WriteLine(inner, false);
    return;
  }
  if (word == "cast") return WriteCast(rest);
  if (word == "show") return WriteShow(rest);
  if (word == "effect") {
    return WriteCommand(
        "Scene2D.Particles path=effects/effects.json atlasPath=effects/atlas.json layer=cast emitter=" +
        std::string(rest));
  }
  if (word == "pause") {
    now += ReadSeconds(rest);
    return;
  }
  if (word == "do") {
    Add<Commands::Expression>().expression = rest;
    return;
  }
  if (word == "->") {
    const auto by = rest.find(" by ");
    now = std::max(now, busyUntil);
    if (by != rest.npos) ChangePlace(rest.substr(0, by), rest.substr(by + 4));
    Add<Commands::Jump>().nextID = StateId(rest.substr(0, by));
    return;
  }
  if (word == "if") {
    const auto arrow = rest.find("->"), otherwise = rest.rfind(" else ");
    if (arrow == rest.npos || otherwise == rest.npos) throw Mistake("Write: if CONDITION -> NAME else NAME");
    auto& branch = Add<Commands::Condition>();
    branch.condition = Trimmed(rest.substr(0, arrow));
    branch.nextID = StateId(Trimmed(rest.substr(arrow + 2, otherwise - arrow - 2)));
    branch.elseID = StateId(Trimmed(rest.substr(otherwise + 6)));
    return;
  }
  if (word == "popup" || word == "yesno") return WritePopup(line);

  const auto colon = line.text.find(':');
  if (colon == std::string::npos) throw Mistake("Nobody says \"" + line.text + "\"");
  std::string_view who = std::string_view(line.text).substr(0, colon);
  const bool onlyShown = who == "text";
  const std::string_view speaker = onlyShown ? std::string_view() : TakeWord(who);
  if (!who.empty() && !onlyShown) SetFace(speaker, who);
  WriteText(speaker, line, colon + 1, !onlyShown && !beforeChoice);
}

std::string_view ChapterWriter::TextOf(const Line& line, std::size_t start) const {
  const std::string& whole = line.In(language);
  return Trimmed(&whole == &line.text ? std::string_view(whole).substr(start) : whole);
}

void ChapterWriter::WriteText(std::string_view speaker, const Line& line, std::size_t textStart, bool waits) {
  std::string name;
  if (!speaker.empty()) {
    const auto found = story.speakers.find(speaker);
    if (found == story.speakers.end()) throw Mistake("There is no speaker \"" + std::string(speaker) + "\"");
    name = found->second.In(language);
  }
  // Each setting of it lets the mouth move once more.
  if (onStage.contains(speaker)) SetVariable(speaker, "says", "line");
  const std::string text(TextOf(line, textStart));
  if (waits) {
    auto& content = Add<Commands::Content>();
    content.speaker = name;
    content.text = text;
    EndSegment();
    return;
  }
  auto& shown = Add<Commands::UI::Text>();
  shown.speaker = name;
  shown.text = text;
  // The options appear when the line has been typed out.
  now += 0.3f + static_cast<float>(Utf16Length(text)) / 100;
}

void ChapterWriter::WriteChoice(const Line& line) {
  const auto colon = line.text.find(':');
  if (colon == std::string::npos) throw Mistake("Write: ? NAME: TEXT");
  std::string_view head = std::string_view(line.text).substr(1, colon - 1);
  const int price = head[0] == ' ' ? 0 : static_cast<int>(ReadSeconds(TakeWord(head)));
  const std::string_view target = TakeWord(head);
  auto& choice = price > 0 ? Add<Commands::UI::PremiumChoice>() : Add<Commands::UI::Choice>();
  choice.nextID = StateId(target);
  choice.purchaseID = price > 0 ? std::string(target) : *choice.nextID;
  if (TakeWord(head) == "if") choice.condition = head;
  choice.text = TextOf(line, colon + 1);
  if (price > 0) prices[choice.purchaseID] = price;
}

void ChapterWriter::WritePopup(const Line& line) {
  const bool asks = line.text.starts_with("yesno");
  const auto parts = Split(TextOf(line, 5), '|');
  if (parts.size() != 2) throw Mistake("Write: popup TITLE | TEXT");
  std::string text(parts[1]);
  for (std::size_t at; (at = text.find("<br>")) != std::string::npos;) text.replace(at, 4, "\n");
  now = std::max(now, busyUntil);
  if (asks) {
    auto& question = Add<Commands::UI::PopupYesNo>();
    question.title = parts[0];
    question.text = text;
    question.nextYesID = StateId(line.In("yes"));
    question.nextNoID = StateId(line.In("no"));
  } else {
    auto& popup = Add<Commands::UI::Popup>();
    popup.title = parts[0];
    popup.text = text;
  }
  EndSegment();
}

void ChapterWriter::WriteCommand(std::string_view text) {
  const std::string name = "Plotvane.Player.Commands." + std::string(TakeWord(text));
  const RecordType* type = story.types.Find(name);
  if (!type) throw Mistake("There is no command " + name);
  const std::shared_ptr<void> made = type->create();
  const CommandPtr command(made, dynamic_cast<Command*>(type->asRecord(made.get())));
  const float start = now;
  float lasts = 0;
  while (!text.empty()) {
    const std::string_view word = TakeWord(text);
    const auto equals = word.find('=');
    const std::string_view field = word.substr(0, equals);
    if (word == "after") {
      now = busyUntil;
      continue;
    }
    if (equals == word.npos) throw Mistake("Write: NAME=VALUE, not \"" + std::string(word) + "\"");
    std::string value(word.substr(equals + 1));
    if (field == "nextID" || field == "failID") value = StateId(value);
    SetMember(*type, made.get(), field, value, story.types);
    if (field == "time") lasts = ReadSeconds(value);
  }
  if (const auto add = std::dynamic_pointer_cast<Commands::Scene2D::AddObject>(command))
    placed.insert(add->objectID);
  const bool waits = std::dynamic_pointer_cast<InteractiveCommand>(command) != nullptr;
  if (waits) now = std::max(now, busyUntil);
  // A game's time is no movement.
  if (!waits) busyUntil = std::max(busyUntil, now + lasts);
  Place(command);
  now = waits ? now : start;
  if (waits) EndSegment();
}

void ChapterWriter::ChangePlace(std::string_view part, std::string_view way) {
  const Section* next = script.Find(part);
  if (!next) throw Mistake("There is no part \"" + std::string(part) + "\" in this chapter");
  const auto facesNow = faces;
  Add<Commands::UI::HideText>();
  const bool hasTime = way.find(" time=") != way.npos;
  WriteCommand("SceneTransition." + std::string(way) + (hasTime ? "" : " time=1"));
  for (const std::string& object : std::set(placed)) WriteCommand("Scene2D.RemoveObject objectID=" + object);
  WriteCommand("Scene2D.CameraColor layers=sky,far,back,cast,front");
  WriteCommand("Scene2D.MoveCameraXY x=0 y=0");
  WriteSetting(*next);
  now = std::max(now, busyUntil);
  faces = facesNow;
}

bool ChapterWriter::WriteSetting(const Section& section) {
  for (const Line& line : section.lines) {
    std::string_view rest = line.text;
    const std::string_view word = TakeWord(rest);
    const bool isScene =
        word == ">" && rest.starts_with("Scene2D.") && !rest.starts_with("Scene2D.SetObjectClickable");
    if (word == "stage") {
      const Section* stage = story.stages.Find(rest);
      if (stage && !WriteSetting(*stage)) return false;
    } else if (word == "cast" || (isScene && rest.find(" time=") == rest.npos)) {
      WriteLine(line, false);
    } else if (word != "do" && (isScene || word != ">")) {
      return false;
    }
  }
  return true;
}

void ChapterWriter::WriteCast(std::string_view text) {
  const std::string who(TakeWord(text));
  onStage.insert(who);
  const std::string_view first = text.substr(0, text.find(' '));
  if (!first.empty() && first.find('=') == first.npos) faces[who] = TakeWord(text);
  WriteCommand("Scene2D.AddObject objectID=" + who + " descriptionID=" + who);
  WriteCommand("Scene2D.MoveObjectXY objectID=" + who + " " + std::string(text));
  SetFace(who, faces.contains(who) ? faces[who] : "calm");
}

void ChapterWriter::WriteShow(std::string_view text) {
  const std::string what(TakeWord(text));
  const std::string place = "Scene2D.MoveObjectXY objectID=" + what + " " + std::string(text);
  WriteCommand("Scene2D.AddObject objectID=" + what + " descriptionID=" + what);
  WriteCommand(place + " scale=0.3");
  WriteCommand(place + " time=0.5 easing=BackOut");
}

void ChapterWriter::SetFace(std::string_view who, std::string_view face) {
  faces[std::string(who)] = face;
  if (onStage.contains(who)) SetVariable(who, "face", face);
}

void ChapterWriter::SetVariable(std::string_view object, std::string_view name, std::string_view value) {
  auto& set = Add<Commands::Scene2D::SetObjectVars>();
  set.objectID = object;
  set.variables[std::string(name)] = value;
}

void ChapterWriter::Place(CommandPtr command) {
  command->id = NewId();
  command->startTime = now;
  state->commands.push_back(std::move(command));
}

void ChapterWriter::EndSegment() {
  now = std::max(now, busyUntil) + 0.01f;
}

std::string ChapterWriter::StateId(std::string_view name) const {
  if (!script.Find(name)) throw Mistake("There is no part \"" + std::string(name) + "\" in this chapter");
  return script.file.stem().string() + "." + std::string(name);
}

std::string ChapterWriter::NewId() {
  return state->id + "." + std::to_string(++count);
}

}  // namespace Plotvane::Compile
