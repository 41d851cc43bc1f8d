// Turns the story's sources into the files that are played: compile-story SOURCES FILES OUT
// For every language OUT gets a folder with the story, and copies of the files that it names below FILES.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>

#include "ChapterWriter.h"
#include "Layout.h"
#include "nodes/SceneNodes.h"
#include "story/AppData.h"
#include "story/BinarySerializer.h"
#include "story/Commands.h"
#include "story/DramaData.h"
#include "story/StoryRecords.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {
namespace {

struct Chapters {
  Line title;
  std::string thumbnail;
  std::vector<Script> scripts;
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

/// Every text below the value that names a file of the story.
void CollectFiles(const ValueType& type, const void* value, const RecordTypes& types, const fs::path& files,
                  std::set<std::string>& found) {
  const auto visitRecord = [&](const RecordType* record, const void* at) {
    if (!record) return;
    for (const auto& member : record->members) {
      CollectFiles(*member.type, static_cast<const char*>(at) + member.offset, types, files, found);
    }
  };
  if (type.kind == ValueType::Kind::Text) {
    const auto& text = *static_cast<const std::string*>(value);
    const bool isPath = text.ends_with(".webp") || text.ends_with(".ogg");
    if (isPath && !fs::exists(files / text)) throw Mistake("There is no file \"" + text + "\"");
    if (isPath) found.insert(text);
  } else if (type.kind == ValueType::Kind::Pointer) {
    if (const Record* record = type.pointee(value)) visitRecord(types.Find(typeid(*record)), dynamic_cast<const void*>(record));
  } else if (type.kind == ValueType::Kind::Record) {
    visitRecord(types.Find(*type.type), value);
  } else if (type.forEach) {
    type.forEach(value, [&](const void*, const void* element) { CollectFiles(*type.element, element, types, files, found); });
  }
}

void Run(const fs::path& sources, const fs::path& files, const fs::path& out) {
  RecordTypes types;
  RegisterStoryRecords(types);
  RegisterNodeDescriptions(types);

  Story story{types, Script::Read(sources / "stages.txt"), {}};
  std::vector<Chapters> episodes;
  std::string package;
  Line player;
  const Script main = Script::Read(sources / "story.txt");
  for (Line line : main.sections.front().lines) {
    std::string_view rest = line.text;
    const std::string word(TakeWord(rest));
    if (word == "package") package = rest;
    if (word == "speaker") {
      const std::string name(TakeWord(rest));
      TakeWord(rest);
      line.text = std::string(rest);
      story.speakers[name] = line;
    }
    if (word == "player") {
      line.text = std::string(rest);
      player = line;
    }
    if (word == "episode") {
      const std::string thumbnail(TakeWord(rest));
      line.text = std::string(rest);
      episodes.push_back({line, thumbnail, {}});
    }
    if (word == "chapter") episodes.back().scripts.push_back(Script::Read(sources / (std::string(rest) + ".txt")));
  }

  const Drama::Scene2DData layout = ReadLayout(sources / "scene.xml", types);
  std::set<std::string> sceneFiles;
  CollectFiles(ValueTypeOf<Drama::Scene2DData>(), &layout, types, files, sceneFiles);

  for (const std::string language : {"en", "ru", "ja"}) {
    const fs::path folder = out / language;
    std::map<std::string, int> prices;
    std::set<std::string> allFiles = sceneFiles;
    Data::DramaData data;
    data.drama.id = data.drama.package = package;
    data.drama.lang = language;
    data.drama.defaultPlayerName = player.In(language);
    for (const Chapters& episode : episodes) {
      auto& stored = data.drama.episodes.emplace_back();
      stored.id = "episode-" + std::to_string(data.drama.episodes.size());
      stored.name = episode.title.In(language);
      stored.thumbnail = episode.thumbnail;
      allFiles.insert(episode.thumbnail);
      for (const Script& script : episode.scripts) {
        ChapterWriter writer(story, script, language);
        const Chapter chapter = writer.Write();
        prices.merge(writer.prices);
        std::set<std::string> needed = sceneFiles;
        CollectFiles(ValueTypeOf<Chapter>(), &chapter, types, files, needed);
        auto& entry = stored.chapters.emplace_back();
        entry.id = chapter.id;
        entry.path = "chapters/" + chapter.id + ".dat";
        entry.modules["Scene2D"] = "scene.dat";
        entry.assets.assign(needed.begin(), needed.end());
        allFiles.merge(needed);
        WriteFile(types, folder / entry.path, chapter);
      }
    }
    WriteFile(types, folder / "scene.dat", layout);
    WriteFile(types, folder / "drama.dat", data);
    std::ofstream products(folder / "products.txt");
    for (const auto& [id, price] : prices) products << id << ' ' << price << '\n';
    for (const std::string& name : allFiles) {
      fs::create_directories((folder / name).parent_path());
      fs::copy_file(files / name, folder / name, fs::copy_options::update_existing);
    }
  }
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
