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

/// Compiles a chapter and a scene from texts. They can use the media files of the sample story, the speaker
/// "ida", the stages "here" and "later", and the variables "fun" (a number) and "look" ("glad" or "sad").
struct ChapterFixture {
  const TemporaryFolder folder;
  Compile::Layout layout;
  Chapter chapter;
  Compile::Warnings warnings;

  /// Writes the texts to c.txt and scene.xml and compiles them in Japanese. Throws the compiler's errors.
  void Compile(const std::string& chapterText, const std::string& sceneXml) {
    const std::filesystem::path chapterFile = folder.path / "c.txt", sceneFile = folder.path / "scene.xml";
    std::ofstream(chapterFile) << chapterText;
    std::ofstream(sceneFile) << sceneXml;
    RecordTypes types;
    RegisterStoryRecordTypes(types);
    RegisterNodeDescriptions(types);
    const Compile::Assets assets(types, SOURCES);
    layout = Compile::ReadLayout(sceneFile, types, assets);
    const Compile::SceneNames sceneNames(layout, types, assets);
    Compile::KnownVariables variables;
    for (const char* assignment : {"fun++", "look=\"glad\"", "look=\"sad\""})
      variables.AddAssignment(assignment);
    std::string error;
    const Compile::Story story{.types = types,
                               .assets = assets,
                               .sceneNames = sceneNames,
                               .stages = {"", {{"here", {{"do fun=0"}}}, {"later", {{"pause 1"}}}}},
                               .speakers = {{"ida", {"Ida"}}},
                               .chapterVariables = {{"c", variables}},
                               .font = LoadDefaultFont(error)};
    const Compile::Script script = Compile::Script::Read(chapterFile);
    Compile::ChapterWriter writer(story, script, "ja");
    chapter = writer.Write();
    warnings = writer.warnings;
  }
};

}  // namespace Plotvane
