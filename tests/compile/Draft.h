#pragma once

#include <filesystem>
#include <fstream>

#include "TemporaryFolder.h"
#include "compile/ChapterWriter.h"
#include "compile/Layout.h"
#include "nodes/SceneNodes.h"
#include "platform/text/DefaultFont.h"
#include "story/StoryRecords.h"

namespace Plotvane {

/// A chapter, c.txt, and its scene as somebody writes them, with the sample's pictures, sounds and effects.
struct Draft {
  const TemporaryFolder folder;
  Compile::Layout layout;
  Chapter chapter;
  /// What the build has to say that stops nothing.
  std::vector<std::string> reminders;

  /// The writer's mistakes are thrown.
  void Compile(const std::string& parts, const std::string& nodes) {
    const std::filesystem::path file = folder.path / "c.txt", scene = folder.path / "scene.xml";
    std::ofstream(file) << parts;
    std::ofstream(scene) << nodes;
    RecordTypes types;
    RegisterStoryRecords(types);
    RegisterNodeDescriptions(types);
    std::string error;
    const auto font = LoadDefaultFont(error);
    const Compile::Assets assets(types, SOURCES);
    layout = Compile::ReadLayout(scene, types, assets);
    const Compile::SceneNames names(layout, types, assets);
    Compile::Memory memory;
    for (const char* each : {"fun++", "look=\"glad\"", "look=\"sad\""}) memory.Note(each);
    const Compile::Story story{.types = types,
                               .assets = assets,
                               .names = names,
                               .stages = {"", {{"here", {{"do fun=0"}}}, {"later", {{"pause 1"}}}}},
                               .speakers = {{"ida", {"Ida"}}},
                               .memories = {{"c", memory}},
                               .font = font};
    const Compile::Script script = Compile::Script::Read(file);
    Compile::ChapterWriter writer(story, script, "ja");
    chapter = writer.Write();
    reminders = writer.reminders;
  }
};

}  // namespace Plotvane
