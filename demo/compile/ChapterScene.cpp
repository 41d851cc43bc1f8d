// How a chapter's lines change what is seen: places, people and things.

#include "ChapterWriter.h"
#include "platform/text/TextLayout.h"
#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

/// Beyond the edge of the scene that is nearer.
std::string Outside(const std::string& x, float width) {
  constexpr float way = 260;
  return std::to_string(Number(x) < width / 2 ? -way : width + way);
}

}  // namespace

void ChapterWriter::ChangePlace(std::string_view part, std::string_view way) {
  const auto facesNow = std::exchange(faces, {});
  Add<Commands::UI::HideText>();
  const bool hasTime = way.find(" time=") != way.npos;
  WriteCommand("SceneTransition." + std::string(way) + (hasTime ? "" : " time=1"));
  for (const auto& [object, description] : SceneNames::Objects(objects))
    WriteCommand("Scene2D.RemoveObject objectID=" + object);
  std::string layers;
  for (const std::string& layer : story.names.Layers()) layers += (layers.empty() ? "" : ",") + layer;
  WriteCommand("Scene2D.CameraColor layers=" + layers);
  WriteCommand("Scene2D.MoveCameraXY x=0 y=0");
  WriteSetting(script, *script.Find(part));
  now = std::max(now, busyUntil);
  faces = facesNow;
}

bool ChapterWriter::WriteSetting(const Script& file, const Section& section) {
  for (const Line& line : section.lines) {
    std::string_view rest = line.text;
    const std::string_view word = TakeWord(rest);
    const bool isScene =
        word == ">" && rest.starts_with("Scene2D.") && !rest.starts_with("Scene2D.SetObjectClickable");
    if (word == "stage") {
      const Section* stage = story.stages.Find(rest);
      if (stage && !WriteSetting(story.stages, *stage)) return false;
    } else if (word == "cast" || (isScene && rest.find(" time=") == rest.npos)) {
      file.At(line, [&] { WriteLine(line, false); });
    } else if (word != "do" && (isScene || word != ">")) {
      return false;
    }
  }
  return true;
}

// --- People and things

void ChapterWriter::WriteCast(std::string_view text) {
  const std::string who(TakeWord(text));
  const std::string_view first = text.substr(0, text.find(' '));
  if (!first.empty() && first.find('=') == first.npos) faces[who] = TakeWord(text);
  WriteCommand("Scene2D.AddObject objectID=" + who + " descriptionID=" + who);
  WriteCommand("Scene2D.MoveObjectXY objectID=" + who + " " + std::string(text));
  const bool hasFaces = story.names.HasVariable(who, "face", objects);
  if (hasFaces || faces.contains(who)) SetFace(who, faces.contains(who) ? faces[who] : "calm");
}

void ChapterWriter::WriteEntrance(std::string_view text) {
  WriteCast(text);
  const std::string who(TakeWord(text));
  const Place there = places[who];
  const std::string move = "Scene2D.MoveObjectXY objectID=" + who + " y=" + there.y + " scale=" + there.scale;
  WriteCommand(move + " x=" + Outside(there.x, story.width));
  WriteCommand("Scene2D.ObjectTransition time=0.3 type=Fade objectID=" + who);
  WriteCommand(move + " x=" + there.x + " time=0.8 easing=QuadOut");
}

void ChapterWriter::WriteExit(std::string_view who) {
  const Place& from = places[std::string(who)];
  WriteWalk(std::string(who) + " x=" + Outside(from.x, story.width) + " time=0.5 easing=QuadIn");
  // A wide window shows more than the scene, and who has gone would stand there.
  WriteHide(who);
}

void ChapterWriter::WriteWalk(std::string_view text) {
  const std::string who(TakeWord(text));
  const Place& from = places[who];
  WriteCommand("Scene2D.MoveObjectXY objectID=" + who + " x=" + from.x + " y=" + from.y +
               " scale=" + from.scale + " time=1 easing=SineInOut " + std::string(text));
}

void ChapterWriter::WriteShow(std::string_view text) {
  const std::string what(TakeWord(text));
  const auto by = text.find(" by ");
  const std::string place = "Scene2D.MoveObjectXY objectID=" + what + " " + std::string(text.substr(0, by));
  WriteCommand("Scene2D.AddObject objectID=" + what + " descriptionID=" + what);
  if (by != text.npos) {
    WriteCommand(place);
    return WriteCommand("Scene2D.ObjectTransition time=0.5 objectID=" + what +
                        " type=" + std::string(text.substr(by + 4)));
  }
  WriteCommand(place + " scale=0.3");
  WriteCommand(place + " time=0.5 easing=BackOut");
}

void ChapterWriter::WriteHide(std::string_view text) {
  const std::string what(TakeWord(text));
  const bool hasWay = TakeWord(text) == "by";
  WriteCommand("Scene2D.ObjectTransition outTransition=true time=0.5 objectID=" + what +
               " type=" + (hasWay ? std::string(text) : "Fade"));
}

void ChapterWriter::WriteTitle(const Line& line) {
  WriteCommand("Scene2D.AddObject objectID=title descriptionID=title");
  auto words = std::make_shared<Commands::Scene2D::SetObjectVars>();
  words->objectID = "title";
  const std::string text = TextOf(line, 5);
  const float size = story.names.LetterHeight("title", "words", objects);
  if (MeasureTextWidth(*story.font, PlainMarkup(text), size) > story.width)
    throw Mistake("This is too wide for the picture; a smaller fontSize in scene.xml helps: " + text);
  words->variables["words"] = text;
  Put(std::move(words));
}

/// "box -> open x=580 y=560": rings and glints tell where.
void ChapterWriter::WriteTouch(std::string_view text) {
  const std::string what(TakeWord(text));
  if (TakeWord(text) != "->") throw Mistake("Write: touch THING -> NAME");
  const std::string target(TakeWord(text));
  WriteCommand("Scene2D.SetObjectClickable objectID=" + what + " nextID=" + target);
  const Place& there = places[what];
  WriteLine({.text = "effect touch x=" + there.x + " y=" + there.y + " " + std::string(text)}, false);
}

void ChapterWriter::SetFace(std::string_view who, std::string_view face) {
  faces[std::string(who)] = face;
  if (objects.contains(who)) SetVariable(who, "face", face);
}

void ChapterWriter::SetVariable(std::string_view object, std::string_view name, std::string_view value) {
  WriteCommand("Scene2D.SetObjectVars objectID=" + std::string(object) + " variables=" + std::string(name) +
               ":" + std::string(value));
}

}  // namespace Plotvane::Compile
