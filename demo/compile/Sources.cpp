#include "Sources.h"

#include <algorithm>
#include <functional>

#include "Letters.h"
#include "base/Utf.h"
#include "platform/files/Files.h"
#include "platform/text/DefaultFont.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {
namespace {

/// The letters for which the dialog that asks for the reader's name has room.
constexpr std::size_t LongestName = 10;

/// "lamp=1" in "do lamp=1"; empty in a line that remembers nothing.
std::string_view AssignmentIn(const Line& line) {
  constexpr std::string_view command = "Expression expression=";
  std::string_view text = line.text;
  const std::string_view word = TakeWord(text);
  if (word == ">" && text.starts_with(command)) return text.substr(command.size());
  return word == "do" ? text : "";
}

/// What stands behind "> NAME" in the part, if it has that command.
std::optional<std::string_view> FindCommand(const Section& part, std::string_view name) {
  for (const Line& line : part.lines) {
    std::string_view text = line.text;
    if (TakeWord(text) == ">" && TakeWord(text) == name) return text;
  }
  return {};
}

/// What is remembered in the parts that count.
Memory MemoryOf(const Script& script, const std::function<bool(const Section&)>& counts) {
  Memory memory;
  for (const Section& part : script.sections) {
    if (!counts(part)) continue;
    for (const Line& line : part.lines) memory.Note(AssignmentIn(line));
  }
  return memory;
}

/// Whether the part forgets what was decided in the chapter. Whoever touches something doesn't come to its
/// end.
bool JumpsAway(const Section& part) {
  const auto isTouch = [](const Line& line) { return line.text.starts_with("touch "); };
  return FindCommand(part, "UI.JumpToChapter") && std::ranges::none_of(part.lines, isTouch);
}

bool JumpsOutOf(const Episode& episode, const Section& part) {
  const auto jump = FindCommand(part, "UI.JumpToChapter");
  const auto isTarget = [&](const Script& script) {
    return jump == "chapterId=" + script.file.stem().string();
  };
  return jump && std::ranges::none_of(episode.chapters, isTarget);
}

/// A chapter knows what it remembers itself, and what the others of its season have kept at their ends.
void NoteMemories(const std::vector<Episode>& episodes, Story& story) {
  const auto all = [](const Section&) { return true; };
  const auto ends = [](const Section& part) { return FindCommand(part, "UI.ChapterEnd").has_value(); };
  const bool endsInStage = std::ranges::any_of(story.stages.sections, ends);
  story.memory = MemoryOf(story.stages, all);
  bool isShared = false;
  for (const Episode& episode : episodes) {
    Memory kept = MemoryOf(story.stages, all);
    for (const Script& script : episode.chapters) {
      Memory& own = story.memories[script.file.stem()];
      own = MemoryOf(script, all);
      story.memory.Add(own);
      if (endsInStage || std::ranges::any_of(script.sections, ends))
        kept.Add(MemoryOf(script, std::not_fn(JumpsAway)));
      isShared =
          isShared || std::ranges::any_of(script.sections, std::bind_front(JumpsOutOf, std::cref(episode)));
    }
    for (const Script& script : episode.chapters) story.memories[script.file.stem()].Add(kept);
  }
  // A jump into another season takes along what is known.
  if (!isShared) return;
  for (auto& [chapter, memory] : story.memories) memory.Add(story.memory);
}

void NoteLanguages(const Script& script, Story& story) {
  for (const Section& part : script.sections) {
    for (const Line& line : part.lines) {
      for (const auto& [language, text] : line.translations) story.languages.insert(language);
    }
  }
}

/// Follows a stage through those that it uses itself.
void CheckStage(const Script& stages, const Section& stage, std::vector<const Section*> users) {
  users.push_back(&stage);
  for (const Line& line : stage.lines) {
    std::string_view rest = line.text;
    if (TakeWord(rest) != "stage") continue;
    const Section* used = stages.Find(rest);
    stages.At(line, [&] {
      if (!used) throw Mistake("There is no stage \"" + std::string(rest) + "\"");
      if (std::ranges::count(users, used) > 0)
        throw Mistake("This stage would never end: it begins itself anew");
    });
    CheckStage(stages, *used, users);
  }
}

Script ReadStages(const fs::path& file) {
  Script stages = Script::Read(file);
  stages.CheckParts();
  for (const Section& stage : stages.sections) CheckStage(stages, stage, {});
  return stages;
}

/// Readers' places hang on it: it stays with the season, wherever that stands.
std::string EpisodeId(std::string_view number, const std::vector<Episode>& others) {
  const bool isNumber =
      !number.starts_with('0') && number.size() < 5 && number.find_first_not_of("0123456789") == number.npos;
  if (number.empty() || !isNumber)
    throw Mistake("Write: episode NUMBER PICTURE TITLE. The number is the season's own for ever");
  const std::string id = "episode-" + std::string(number);
  if (std::ranges::count(others, id, &Episode::id) > 0)
    throw Mistake("Another season has the number " + std::string(number));
  return id;
}

}  // namespace

Sources ReadSources(const fs::path& folder, const RecordTypes& types, const Assets& assets,
                    const SceneNames& names) {
  Script stages = ReadStages(folder / "stages.txt"), list = Script::Read(folder / "story.txt");
  Sources sources{{types, assets, names, std::move(stages), {}}, std::move(list), {}, {}, false, {}};
  std::string error;
  sources.story.font = LoadDefaultFont(error);
  if (!sources.story.font) throw Mistake(error);
  std::set<std::string> listed;
  Mistakes mistakes;
  const auto read = [&](Line line) {
    std::string_view rest = line.text;
    const std::string word(TakeWord(rest));
    std::string name, id;
    if (word == "episode") id = EpisodeId(TakeWord(rest), sources.episodes);
    if (word == "speaker" || word == "episode") name = TakeWord(rest);
    if (word == "episode") {
      if (name.find('.') == name.npos || rest.empty()) throw Mistake("Write: episode NUMBER PICTURE TITLE");
      assets.FilesOf(name, Use::Picture);
    }
    line.text = std::string(rest);
    if (word == "package") {
      sources.package = line.text;
    } else if (word == "player") {
      sources.player = line;
    } else if (word == "speaker") {
      if (!sources.story.speakers.emplace(name, line).second)
        throw Mistake("There are two speakers \"" + name + "\"");
    } else if (word == "episode") {
      sources.episodes.push_back({id, line, name, {}});
    } else if (word == "landscape") {
      sources.isLandscape = true;
    } else if (word == "chapter") {
      if (sources.episodes.empty()) throw Mistake("A chapter stands below its episode");
      // Other files are named after it.
      if (!Files::IsPlainName(line.text)) throw Mistake("Write: chapter NAME, for the file NAME.txt");
      if (!listed.insert(line.text).second) throw Mistake("This chapter stands in the list already");
      mistakes.Note([&] {
        sources.list.At(line, [&] {
          sources.episodes.back().chapters.push_back(Script::Read(folder / (line.text + ".txt")));
        });
      });
    } else {
      throw Mistake("What is \"" + word + "\"?");
    }
  };
  const std::string file = sources.list.file.string();
  if (sources.list.sections.size() > 1)
    throw Mistake(file + ": Only chapters and stages have parts: write no ==");
  for (const Line& line : sources.list.sections.front().lines) sources.list.At(line, [&] { read(line); });
  mistakes.Tell();
  if (sources.player.text.empty())
    throw Mistake(file + ": Readers who don't name themselves need a name: write player NAME");
  if (sources.episodes.empty()) throw Mistake(file + ": The story has no episode");
  for (const Episode& episode : sources.episodes) {
    sources.list.At(episode.title, [&] {
      if (episode.chapters.empty()) throw Mistake("This season has no chapter: nobody could open it");
    });
    for (const Script& script : episode.chapters) NoteLanguages(script, sources.story);
  }
  NoteMemories(sources.episodes, sources.story);
  for (const auto& [name, speaker] : sources.story.speakers)
    sources.list.At(speaker, [&] { sources.story.CheckText(speaker.text, sources.story.memory); });
  return sources;
}

void TellUnlisted(const Sources& sources, std::ostream& out) {
  std::set<fs::path> files(fs::directory_iterator(sources.list.file.parent_path()), {});
  for (const fs::path& file : files) {
    const std::string name = Plain(file.stem().string());
    if (file.extension() == ".txt" && name != "story" && name != "stages" &&
        !sources.story.memories.contains(name))
      out << file.string() << ": story.txt doesn't list this chapter, so nobody reads it\n";
  }
}

void TellHiddenSides(const Sources& sources, const Drama::Scene2DData& scene, std::ostream& out) {
  if (scene.width > scene.height && !sources.isLandscape)
    out << sources.list.file.string()
        << ": The scene is wider than it's high, and readers see only a part of it: write landscape\n";
}

void TellLongNames(const Sources& sources, std::ostream& out) {
  for (const std::string_view language : Languages) {
    const std::string& name = sources.player.In(std::string(language));
    if (Utf16Length(name) <= LongestName) continue;
    out << sources.list.PlaceOf(sources.player)
        << ": The reader is offered only the first 10 letters of this name: " << name << '\n';
    return;
  }
}

void TellUntranslated(const Sources& sources, const std::string& language,
                      const std::vector<std::string>& inChapters, std::ostream& out) {
  if (!sources.story.languages.contains(language)) return;
  std::vector<std::string> places;
  const auto note = [&](const Line& line) {
    const bool isName =
        line.text.find_first_not_of(' ') != std::string::npos && !line.text.starts_with("<variable");
    if (isName && !line.translations.contains(language)) places.push_back(sources.list.PlaceOf(line));
  };
  if (sources.player.number > 0) note(sources.player);
  for (const auto& [name, speaker] : sources.story.speakers) note(speaker);
  for (const Episode& episode : sources.episodes) note(episode.title);
  places.insert(places.end(), inChapters.begin(), inChapters.end());
  TellFirst(places, "This has no \"" + language + "\" below it yet and is shown as it was written", out);
}

void TellUnasked(const Sources& sources, std::ostream& out) {
  std::set<std::string_view> told;
  const auto check = [&](const Script& script, const Line& line) {
    const std::string_view name = Memory::NameIn(AssignmentIn(line));
    if (!name.empty() && !sources.story.asked.contains(name) && told.insert(name).second)
      out << script.PlaceOf(line) << ": Nothing ever asks for \"" << name << "\"\n";
  };
  for (const Episode& episode : sources.episodes) {
    for (const Script& script : episode.chapters) {
      for (const Section& section : script.sections) {
        for (const Line& line : section.lines) check(script, line);
      }
    }
  }
}

void TellFirst(const std::vector<std::string>& places, const std::string& what, std::ostream& out) {
  if (places.empty()) return;
  out << places.front() << ": " << what;
  // Some lines are written for several parts.
  const std::size_t count = std::set(places.begin(), places.end()).size();
  if (count > 1) out << "; so are " << count - 1 << " more";
  out << '\n';
}

}  // namespace Plotvane::Compile
