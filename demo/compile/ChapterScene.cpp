// How a chapter's lines change what is seen: places, people and things.

#include "ChapterWriter.h"
#include "Letters.h"
#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

/// The player lets things pop up from their own height below their place, which may be the middle of the
/// picture: these come from below its edge, and go there.
constexpr const char *FromBelow = "PopBottom", *Below = " y=-600";

}  // namespace

void ChapterWriter::ChangePlace(std::string_view target, std::string_view way) {
  const auto facesNow = std::exchange(part.faces, {});
  Add<Commands::UI::HideText>();
  const bool hasTime = way.find(" time=") != way.npos;
  WriteCommand("SceneTransition." + std::string(way) + (hasTime ? "" : " time=1"));
  for (const auto& [object, description] : SceneNames::Objects(part.objects))
    WriteCommand("Scene2D.RemoveObject objectID=" + object);
  for (const std::string& effect : part.effects) {
    const auto gone = std::make_shared<Commands::Scene2D::RemoveObject>();
    gone->objectID = effect;
    Store(gone);
  }
  std::string layers;
  for (const std::string& layer : story.names.Layers()) layers += (layers.empty() ? "" : ",") + layer;
  WriteCommand("Scene2D.CameraColor layers=" + layers);
  WriteCommand("Scene2D.MoveCameraXY x=0 y=0");
  WriteSetting(script, *script.Find(target));
  part.now = std::max(part.now, part.busyUntil);
  part.faces = facesNow;
}

bool ChapterWriter::WriteSetting(const Script& file, const Section& section) {
  for (const Line& line : section.lines) {
    std::string_view rest = line.text;
    const std::string_view word = TakeWord(rest);
    const auto is = [&](const char* command) { return rest.starts_with(command); };
    // What plays once would play twice.
    const bool isScene = word == ">" && is("Scene2D.") && !is("Scene2D.SetObjectClickable") &&
                         !is("Scene2D.Video") && !is("Scene2D.Particles");
    if (word == "stage") {
      const Section* stage = story.stages.Find(rest);
      if (stage && !WriteSetting(story.stages, *stage)) return false;
    } else if (rest.ends_with(" after")) {
      return false;
    } else if (word == "cast" || (isScene && rest.find(" time=") == rest.npos)) {
      file.At(line, [&] { WriteLine(line, false); });
    } else if (word != "do" && word != "effect" && word != ">") {
      return false;
    }
  }
  return true;
}

// --- People and things

void ChapterWriter::WriteCast(std::string_view text) {
  const std::string who(TakeWord(text));
  const std::string_view first = text.substr(0, text.find(' '));
  if (!first.empty() && first.find('=') == first.npos) part.faces[who] = TakeWord(text);
  WriteCommand("Scene2D.AddObject objectID=" + who + " descriptionID=" + who);
  const std::string middle = std::to_string(story.width / 2);
  WriteCommand("Scene2D.MoveObjectXY objectID=" + who + " x=" + middle + " " + std::string(text));
  const bool hasFaces = story.names.HasVariable(who, "face", part.objects);
  if (hasFaces || part.faces.contains(who)) SetFace(who, part.faces.contains(who) ? part.faces[who] : "calm");
}

void ChapterWriter::WriteEntrance(std::string_view text) {
  WriteCast(text);
  const std::string who(TakeWord(text));
  const Place there = part.places[who];
  const std::string move = "Scene2D.MoveObjectXY objectID=" + who + " y=" + there.y + " scale=" + there.scale;
  WriteCommand(move + " x=" + OutOfSight(there));
  // Upright windows show only the last quarter of the way: it begins fast, so that nobody waits for that.
  WriteCommand(move + " x=" + there.x + " time=1 easing=ExpoOut");
}

void ChapterWriter::WriteExit(std::string_view who) {
  const std::string there = OutOfSight(part.places[std::string(who)]);
  WriteWalk(std::string(who) + " x=" + there + " time=0.9 easing=QuadIn");
  WriteRemoval(who);
}

std::string ChapterWriter::OutOfSight(const Place& place) const {
  // Windows are up to twice as wide as the scene is high, and people some 400 units.
  const float way = story.height + 200, x = Number(place.x);
  return std::to_string(x < story.width / 2 + part.cameraX ? x - way : x + way);
}

void ChapterWriter::WriteWalk(std::string_view text) {
  const std::string who(TakeWord(text));
  const Place& from = part.places[who];
  WriteCommand("Scene2D.MoveObjectXY objectID=" + who + " x=" + from.x + " y=" + from.y +
               " scale=" + from.scale + " time=1 easing=SineInOut " + std::string(text));
}

void ChapterWriter::WriteShow(std::string_view text) {
  const std::string what(TakeWord(text));
  const auto by = text.find(" by ");
  const std::string place = "Scene2D.MoveObjectXY objectID=" + what + " " + std::string(text.substr(0, by));
  WriteCommand("Scene2D.AddObject objectID=" + what + " descriptionID=" + what);
  if (by != text.npos) {
    const bool isBelow = text.substr(by + 4).starts_with(FromBelow);
    WriteCommand(place + (isBelow ? Below : ""));
    if (isBelow) WriteCommand(place + " time=0.5 easing=CubicOut");
    return WriteCommand("Scene2D.ObjectTransition time=0.5 objectID=" + what +
                        " type=" + std::string(text.substr(by + 4)));
  }
  WriteCommand(place + " scale=0.3");
  WriteCommand(place + " time=0.5 easing=BackOut");
}

void ChapterWriter::WriteHide(std::string_view text) {
  const std::string what(TakeWord(text));
  const std::string_view by = TakeWord(text);
  const bool hasWay = by == "by";
  if (!hasWay && !by.empty()) throw Mistake("Write: hide THING, or hide THING by Flip");
  WriteCommand("Scene2D.ObjectTransition outTransition=true time=0.5 objectID=" + what +
               " type=" + (hasWay ? std::string(text) : "Fade"));
  if (text.starts_with(FromBelow) && part.places.contains(what))
    WriteWalk(what + Below + " time=0.5 easing=QuadIn");
  // What slides away would stay where it has got to, in sight.
  WriteRemoval(what);
}

void ChapterWriter::WriteRemoval(std::string_view what) {
  const float start = std::exchange(part.now, part.moveEnd);
  WriteCommand("Scene2D.RemoveObject objectID=" + std::string(what));
  part.now = start;
}

void ChapterWriter::WriteTitle(const Line& line) {
  WriteCommand("Scene2D.AddObject objectID=title descriptionID=title");
  WriteWords(line, 5, "title", "words");
}

/// "> Scene2D.SetObjectVars objectID=sign variables=line:Closed today"
bool ChapterWriter::WriteSign(const Line& line) {
  std::string_view rest = std::string_view(line.text).substr(1);
  if (TakeWord(rest) != "Scene2D.SetObjectVars") return false;
  constexpr std::string_view objectID = "objectID=", variables = "variables=";
  const std::string_view object = TakeWord(rest);
  const auto colon = rest.find(':');
  const std::string plain = Plain(rest);
  const bool isOneWord = plain.find(' ') == plain.npos && line.translations.empty();
  if (isOneWord || !object.starts_with(objectID) || !rest.starts_with(variables) || colon == rest.npos)
    return false;
  const std::string sign(object.substr(objectID.size()));
  const std::string variable(rest.substr(variables.size(), colon - variables.size()));
  if (!story.names.ShowsText(sign, variable, part.objects)) {
    // Other fields may stand behind the value.
    if (rest.find('=', colon) != rest.npos || plain.ends_with(" after")) return false;
    throw Mistake("\"" + sign + "\" has no TextNode with variable=\"" + variable + "\" in scene.xml");
  }
  WriteWords(line, static_cast<std::size_t>(rest.data() + colon + 1 - line.text.data()), sign, variable);
  return true;
}

void ChapterWriter::WriteWords(const Line& line, std::size_t start, const std::string& object,
                               const std::string& variable) {
  auto words = std::make_shared<Commands::Scene2D::SetObjectVars>();
  words->objectID = object;
  words->variables[variable] = TextOf(line, start);
  Put(std::move(words));
}

/// "box -> open x=580 y=560": rings and glints tell where.
void ChapterWriter::WriteTouch(std::string_view text) {
  const std::string what(TakeWord(text));
  if (TakeWord(text) != "->") throw Mistake("Write: touch THING -> NAME");
  const std::string target(TakeWord(text));
  if (!part.touched.insert(what).second) throw Mistake("\"" + what + "\" leads somewhere already");
  WriteCommand("Scene2D.SetObjectClickable objectID=" + what + " nextID=" + target);
  const Place& there = part.places[what];
  WriteLine({.text = "effect touch x=" + there.x + " y=" + there.y + " " + std::string(text)}, false);
}

void ChapterWriter::SetFace(std::string_view who, std::string_view face) {
  part.faces[std::string(who)] = face;
  if (part.objects.contains(who)) SetVariable(who, "face", face);
}

void ChapterWriter::SetVariable(std::string_view object, std::string_view name, std::string_view value) {
  WriteCommand("Scene2D.SetObjectVars objectID=" + std::string(object) + " variables=" + std::string(name) +
               ":" + std::string(value));
}

}  // namespace Plotvane::Compile
