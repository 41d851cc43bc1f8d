// Turns the story's sources into the files that are played: compile-story SOURCES FILES OUT
// For every language OUT gets a folder with the story, and copies of the files that it names below FILES. The
// folder "package" there has the same for a server to hand out.

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>

#include "ChapterWriter.h"
#include "Layout.h"
#include "Package.h"
#include "base/Utf.h"
#include "nodes/SceneNodes.h"
#include "platform/text/DefaultFont.h"
#include "platform/text/TextLayout.h"
#include "story/AppData.h"
#include "story/BinarySerializer.h"
#include "story/Commands.h"
#include "story/DramaData.h"
#include "story/StoryRecords.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {
namespace {

constexpr const char* StoryFile = "story.dat";
constexpr const char* SceneFile = "scene.dat";

/// The letters for which the dialog that asks for the reader's name has room.
constexpr std::size_t LongestName = 10;
/// The room that the text box has for a speaker's name, and the size below which it is cut off.
constexpr float SpeakerRoom = 320, SmallestSpeaker = 20;

struct Episode {
  std::string id;
  Line title;
  std::string thumbnail;
  std::vector<Script> chapters;
};

/// story.txt with all that it names.
struct Sources {
  Story story;
  Script list;
  std::string package;
  Line player;
  bool isLandscape = false;
  std::vector<Episode> episodes;
};

template <class T>
void WriteFile(const RecordTypes& types, const fs::path& path, const T& root) {
  const auto bytes = BinarySerializer(types).Serialize(root);
  if (!bytes) throw Mistake(path.string() + " can't be stored");
  fs::create_directories(path.parent_path());
  std::ofstream out(path, std::ios::binary);
  out.write(reinterpret_cast<const char*>(bytes->data()), static_cast<std::streamsize>(bytes->size()));
  if (!out.flush()) throw Mistake(path.string() + " can't be written");
}

/// It may be a draft.
void TellUnlisted(const fs::path& folder, const Story& story) {
  std::set<fs::path> files(fs::directory_iterator(folder), {});
  for (const fs::path& file : files) {
    const std::string name = file.stem();
    if (file.extension() == ".txt" && name != "story" && name != "stages" && !story.chapters.contains(name))
      std::cerr << file.string() << ": story.txt doesn't list this chapter, so nobody reads it\n";
  }
}

/// "do lamp=1" makes it known to all chapters.
void NoteWhatIsShared(const Script& script, Story& story) {
  story.chapters.insert(script.file.stem());
  for (const Section& section : script.sections) {
    for (const Line& line : section.lines) {
      for (const auto& [language, text] : line.translations) story.languages.insert(language);
      std::string_view text = line.text;
      if (TakeWord(text) == "do")
        story.remembered.emplace(Trimmed(text.substr(0, text.find_first_of("=+-"))));
    }
  }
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

Sources ReadSources(const fs::path& folder, const RecordTypes& types, const Assets& assets,
                    const SceneNames& names) {
  Sources sources{{types, assets, names, Script::Read(folder / "stages.txt"), {}},
                  Script::Read(folder / "story.txt"),
                  {},
                  {},
                  false,
                  {}};
  const auto read = [&](Line line) {
    std::string_view rest = line.text;
    const std::string word(TakeWord(rest));
    std::string name, id;
    if (word == "episode") id = EpisodeId(TakeWord(rest), sources.episodes);
    if (word == "speaker" || word == "episode") name = TakeWord(rest);
    if (word == "episode" && assets.FilesOf(ValueTypeOf<std::string>(), &name).empty())
      throw Mistake("Write: episode NUMBER PICTURE TITLE");
    line.text = std::string(rest);
    if (word == "package") {
      sources.package = line.text;
    } else if (word == "player") {
      sources.player = line;
    } else if (word == "speaker") {
      sources.story.speakers[name] = line;
    } else if (word == "episode") {
      sources.episodes.push_back({id, line, name, {}});
    } else if (word == "landscape") {
      sources.isLandscape = true;
    } else if (word == "chapter") {
      if (sources.episodes.empty()) throw Mistake("A chapter stands below its episode");
      sources.episodes.back().chapters.push_back(Script::Read(folder / (line.text + ".txt")));
    } else {
      throw Mistake("What is \"" + word + "\"?");
    }
  };
  for (const Line& line : sources.list.sections.front().lines) sources.list.At(line, [&] { read(line); });
  if (sources.episodes.empty()) throw Mistake(sources.list.file.string() + ": The story has no episode");
  for (const Episode& episode : sources.episodes) {
    sources.list.At(episode.title, [&] {
      if (episode.chapters.empty()) throw Mistake("This season has no chapter: nobody could open it");
    });
    for (const Script& script : episode.chapters) NoteWhatIsShared(script, sources.story);
  }
  return sources;
}

/// The game shows only a part of them.
void TellLongNames(const Sources& sources) {
  std::string error;
  const auto font = LoadDefaultFont(error);
  if (!font) throw Mistake(error);
  const auto check = [&](const Line& line, const auto& fits, const std::string& reason) {
    for (const std::string_view language : Languages) {
      const std::string& name = line.In(std::string(language));
      if (fits(name)) continue;
      std::cerr << sources.list.PlaceOf(line) << ": " << reason << ": " << name << '\n';
      if (line.translations.empty()) return;
    }
  };
  check(
      sources.player, [](const std::string& name) { return Utf16Length(name) <= LongestName; },
      "The reader is offered only the first 10 letters of this name");
  const auto fitsBox = [&](const std::string& name) {
    return MeasureTextWidth(*font, ParseMarkup(name), SmallestSpeaker) <= SpeakerRoom;
  };
  for (const auto& [name, speaker] : sources.story.speakers)
    check(speaker, fitsBox, "The text box has no room for all of this name");
}

/// Tells where the first of the texts stands that still lack the language.
void TellUntranslated(const Sources& sources, const std::string& language,
                      std::vector<std::string> inChapters) {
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
  if (places.empty()) return;
  std::cerr << places.front() << ": This has no \"" << language
            << "\" below it yet and is shown as it was written";
  if (places.size() > 1) std::cerr << "; so are " << places.size() - 1 << " more";
  std::cerr << '\n';
}

/// Writes the story in one language, with copies of the files that it needs.
void WriteStory(const Sources& sources, const Drama::Scene2DData& layout, const std::string& language,
                const fs::path& files, const fs::path& out, const Package& package) {
  const RecordTypes& types = sources.story.types;
  const Assets& assets = sources.story.assets;
  const Assets::Names sceneFiles = assets.FilesOf(ValueTypeOf<Drama::Scene2DData>(), &layout);

  std::map<std::string, int> prices;
  std::vector<std::string> untranslated;
  std::vector<Package::Metrics> metrics;
  Assets::Names allFiles = sceneFiles;
  Data::DramaData data;
  Drama::DramaData& drama = data.drama.emplace();
  drama.id = drama.package = sources.package;
  drama.lang = language;
  drama.defaultPlayerName = sources.player.In(language);
  using Orientation = Drama::DramaData::Orientation;
  drama.orientation = sources.isLandscape ? Orientation::Landscape : Orientation::Portrait;
  for (const Episode& episode : sources.episodes) {
    auto& stored = drama.episodes.emplace_back();
    stored.id = episode.id;
    stored.name = episode.title.In(language);
    stored.thumbnail = episode.thumbnail;
    allFiles.insert(episode.thumbnail);
    for (const Script& script : episode.chapters) {
      ChapterWriter writer(sources.story, script, language);
      const Chapter chapter = writer.Write();
      prices.merge(writer.prices);
      for (const std::string& reminder : writer.reminders) std::cerr << reminder << '\n';
      untranslated.insert(untranslated.end(), writer.untranslated.begin(), writer.untranslated.end());
      Assets::Names needed = assets.FilesOf(ValueTypeOf<Chapter>(), &chapter);
      needed.insert(sceneFiles.begin(), sceneFiles.end());
      auto& entry = stored.chapters.emplace_back();
      entry.id = chapter.id;
      entry.path = "chapters/" + chapter.id + ".dat";
      entry.modules["Scene2D"] = SceneFile;
      entry.assets = {entry.path, SceneFile};
      entry.assets.insert(entry.assets.end(), needed.begin(), needed.end());
      allFiles.merge(needed);
      WriteFile(types, out / entry.path, chapter);
      metrics.push_back(Package::MetricsOf(chapter));
    }
  }
  TellUntranslated(sources, language, untranslated);
  WriteFile(types, out / SceneFile, layout);
  WriteFile(types, out / "drama.dat", data);
  WriteFile(types, out / StoryFile, drama);
  std::ofstream products(out / "products.txt");
  for (const auto& [id, price] : prices) products << id << ' ' << price << '\n';
  for (const std::string& name : allFiles) {
    fs::create_directories((out / name).parent_path());
    fs::copy_file(files / name, out / name, fs::copy_options::update_existing);
  }
  package.Add(language, drama, out, StoryFile, metrics);
}

void Run(const fs::path& folder, const fs::path& files, const fs::path& out) {
  RecordTypes types;
  RegisterStoryRecords(types);
  RegisterNodeDescriptions(types);
  const Assets assets(types, files);
  const Layout layout = ReadLayout(folder / "scene.xml", types, assets);
  const SceneNames names(layout, types, assets);
  Sources sources = ReadSources(folder, types, assets, names);
  sources.story.width = static_cast<float>(layout.data.width);
  TellUnlisted(folder, sources.story);
  TellLongNames(sources);
  const Package package(out / "package");
  for (const std::string_view language : Languages)
    WriteStory(sources, layout.data, std::string(language), files, out / language, package);
}

}  // namespace
}  // namespace Plotvane::Compile

int main(int count, char** arguments) {
  if (count != 4) {
    std::cerr << "compile-story SOURCES FILES OUT\n";
    return 2;
  }
  try {
    Plotvane::Compile::Run(arguments[1], arguments[2], arguments[3]);
    return 0;
  } catch (const std::exception& problem) {
    std::cerr << problem.what() << '\n';
    return 1;
  }
}
