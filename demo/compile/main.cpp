// Turns the story's sources into the files that are played: compile-story SOURCES FILES OUT
// For every language OUT gets a folder with the story, and copies of the files that it names below FILES. The
// folder "package" there has the same for a server to hand out.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>

#include "ChapterWriter.h"
#include "Layout.h"
#include "Package.h"
#include "nodes/SceneNodes.h"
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

struct Episode {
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

Sources ReadSources(const fs::path& folder, const RecordTypes& types, const Assets& assets,
                    const SceneNames& names) {
  Sources sources{{types, assets, names, Script::Read(folder / "stages.txt"), {}},
                  Script::Read(folder / "story.txt"),
                  {},
                  {},
                  {}};
  const auto read = [&](Line line) {
    std::string_view rest = line.text;
    const std::string word(TakeWord(rest));
    std::string name;
    if (word == "speaker" || word == "episode") name = TakeWord(rest);
    if (word == "episode" && assets.FilesOf(ValueTypeOf<std::string>(), &name).empty())
      throw Mistake("Write: episode PICTURE TITLE");
    line.text = std::string(rest);
    if (word == "package") {
      sources.package = line.text;
    } else if (word == "player") {
      sources.player = line;
    } else if (word == "speaker") {
      sources.story.speakers[name] = line;
    } else if (word == "episode") {
      sources.episodes.push_back({line, name, {}});
    } else if (word == "chapter") {
      sources.episodes.back().chapters.push_back(Script::Read(folder / (line.text + ".txt")));
    } else {
      throw Mistake("What is \"" + word + "\"?");
    }
  };
  for (const Line& line : sources.list.sections.front().lines) sources.list.At(line, [&] { read(line); });
  for (const Episode& episode : sources.episodes) {
    for (const Script& script : episode.chapters) NoteWhatIsShared(script, sources.story);
  }
  return sources;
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
  for (const Episode& episode : sources.episodes) {
    auto& stored = drama.episodes.emplace_back();
    stored.id = "episode-" + std::to_string(drama.episodes.size());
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
  const Sources sources = ReadSources(folder, types, assets, names);
  TellUnlisted(folder, sources.story);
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
