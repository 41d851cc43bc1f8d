// Turns the story's sources into the files that are played: compile-story SOURCES FILES OUT
// For every language OUT gets a folder with the story, and copies of the files that it names below FILES. The
// folder "package" there has the same for a server to hand out.

#include <filesystem>
#include <iostream>
#include <sstream>

#include "ChapterWriter.h"
#include "Letters.h"
#include "Package.h"
#include "Sources.h"
#include "nodes/SceneNodes.h"
#include "storage/BinarySerializer.h"
#include "story/AppData.h"
#include "story/DramaData.h"
#include "story/StoryRecords.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {
namespace {

constexpr const char* StoryFile = "story.dat";
constexpr const char* SceneFile = "scene.dat";

template <class T>
void WriteRecord(const RecordTypes& types, const fs::path& file, const T& root) {
  const auto bytes = BinarySerializer(types).Serialize(root);
  if (!bytes) throw Mistake(file.string() + " can't be stored");
  Write(file, *bytes);
}

/// Writes the story in one language, with copies of the files that it needs. `told` gets what its writer may
/// want to mend.
void WriteStory(const Sources& sources, const Drama::Scene2DData& layout, const std::string& language,
                const fs::path& files, const fs::path& out, const Package& package,
                std::ostringstream& told) {
  const RecordTypes& types = sources.story.types;
  const Assets& assets = sources.story.assets;
  const Assets::Names sceneFiles = assets.FilesOf(ValueTypeOf<Drama::Scene2DData>(), &layout);

  std::map<std::string, Offer> offers;
  std::vector<std::string> untranslated, unseen;
  std::vector<Package::Metrics> metrics;
  Assets::Names allFiles = sceneFiles;
  Data::DramaData data;
  Drama::DramaData& drama = data.drama.emplace();
  drama.id = drama.package = sources.package;
  drama.lang = language;
  drama.defaultPlayerName = sources.player.In(language);
  using Orientation = Drama::DramaData::Orientation;
  drama.orientation = sources.isLandscape ? Orientation::Landscape : Orientation::Portrait;
  Mistakes mistakes;
  for (const Episode& episode : sources.episodes) {
    auto& stored = drama.episodes.emplace_back();
    stored.id = episode.id;
    stored.name = episode.title.In(language);
    stored.thumbnail = episode.thumbnail;
    allFiles.insert(episode.thumbnail);
    const auto write = [&](const Script& script) {
      ChapterWriter writer(sources.story, script, language);
      const Chapter chapter = writer.Write();
      for (const auto& [name, offer] : writer.offers) Note(offers, name, offer);
      // Most hold for all languages.
      for (const std::string& reminder : writer.reminders) {
        if (told.view().find(reminder) == std::string_view::npos) told << reminder << '\n';
      }
      untranslated.insert(untranslated.end(), writer.untranslated.begin(), writer.untranslated.end());
      unseen.insert(unseen.end(), writer.unseen.begin(), writer.unseen.end());
      Assets::Names needed = assets.FilesOf(ValueTypeOf<Chapter>(), &chapter);
      needed.insert(sceneFiles.begin(), sceneFiles.end());
      auto& entry = stored.chapters.emplace_back();
      entry.id = chapter.id;
      entry.path = "chapters/" + chapter.id + ".dat";
      entry.modules["Scene2D"] = SceneFile;
      entry.assets = {entry.path, SceneFile};
      entry.assets.insert(entry.assets.end(), needed.begin(), needed.end());
      allFiles.merge(needed);
      WriteRecord(types, out / entry.path, chapter);
      metrics.push_back(Package::MetricsOf(chapter));
    };
    for (const Script& script : episode.chapters) mistakes.Note([&] { write(script); });
  }
  mistakes.Tell();
  TellUntranslated(sources, language, untranslated, told);
  TellFirst(unseen, "This has letters that the player can't draw: they are shown as empty boxes", told);
  WriteRecord(types, out / SceneFile, layout);
  WriteRecord(types, out / "drama.dat", data);
  WriteRecord(types, out / StoryFile, drama);
  std::string products;
  for (const auto& [id, offer] : offers) products += id + ' ' + std::to_string(offer.rubies) + '\n';
  Write(out / "products.txt", AsBytes(products));
  for (const std::string& name : allFiles) {
    fs::create_directories((out / name).parent_path());
    Publish(FileAt(files, name), out / name);
  }
  package.Add(language, drama, out, StoryFile, metrics);
  package.Sell(offers);
}

void Run(const fs::path& folder, const fs::path& files, const fs::path& out, std::ostringstream& told) {
  RecordTypes types;
  RegisterStoryRecords(types);
  RegisterNodeDescriptions(types);
  const Assets assets(types, files);
  const Layout layout = ReadLayout(folder / "scene.xml", types, assets);
  const SceneNames names(layout, types, assets);
  Sources sources = ReadSources(folder, types, assets, names);
  sources.story.width = static_cast<float>(layout.data.width);
  sources.story.height = static_cast<float>(layout.data.height);
  TellUnlisted(sources, told);
  TellHiddenSides(sources, layout.data, told);
  TellLongNames(sources, told);
  const Package package(out / "package");
  Mistakes mistakes;
  for (const std::string_view each : Languages) {
    const std::string language(each);
    mistakes.Note([&] { WriteStory(sources, layout.data, language, files, out / language, package, told); });
  }
  mistakes.Tell();
  TellUnasked(sources, told);
}

}  // namespace
}  // namespace Plotvane::Compile

int main(int count, char** arguments) {
  if (count != 4) {
    std::cerr << "compile-story SOURCES FILES OUT\n";
    return 2;
  }
  try {
    std::ostringstream told;
    Plotvane::Compile::Run(arguments[1], arguments[2], arguments[3], told);
    std::cerr << told.str();
    return 0;
  } catch (const std::exception& problem) {
    // Nothing else matters until it's mended.
    std::cerr << problem.what() << '\n';
    return 1;
  }
}
