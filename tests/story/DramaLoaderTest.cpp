#include <gtest/gtest.h>

#include "storage/FileBuilder.h"
#include "story/Commands.h"
#include "story/DramaLoader.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

struct DramaLoaderTest : testing::Test {
  DramaLoaderTest() { RegisterStoryRecordTypes(types); }

  RecordTypes types;
  DramaLoader loader{types};
};

TEST_F(DramaLoaderTest, ReplacesUnknownCommandsWithPlaceholder) {
  FileBuilder builder;
  builder.AddRawUint32(5)
      .AddRecordType("Plotvane.Player.Chapter", {"id", "states"})
      .AddRecordType("Plotvane.Player.Chapter+CommandState", {"id", "commands"})
      .AddRecordType("Plotvane.Player.Commands.Jump", {"id", "nextID"})
      .AddRecordType("Plotvane.Player.Commands.Later.Dance", {"id", "partner", "startTime"})
      .AddRecordType("Plotvane.Player.Plugins.Dance", {"id"});
  builder.AddRawUint32(0);
  builder.AddByte(0).AddText("chapter").BeginList(1).AddByte(1).AddText("state").BeginList(3);
  builder.AddByte(2).AddText("jump").AddNullValue();
  builder.AddByte(3).AddText("dance").AddText("Ann").AddFloat(2.5f);
  builder.AddByte(4).AddText("gone");

  const std::optional<Chapter> chapter = loader.LoadChapter(builder.Build());
  ASSERT_TRUE(chapter);
  const std::vector<CommandPtr>& commands = chapter->states.at(0).commands;
  ASSERT_EQ(commands.size(), 3u);
  auto* jump = dynamic_cast<Commands::Jump*>(commands[0].get());
  EXPECT_TRUE(jump && jump->id == "jump" && !jump->nextID);
  EXPECT_TRUE(dynamic_cast<DramaLoader::MissingCommand*>(commands[1].get()));
  EXPECT_EQ(commands[1]->id, "dance");
  EXPECT_EQ(commands[1]->startTime, 2.5f);
  EXPECT_EQ(commands[2], nullptr) << "the third record isn't a command";

  EXPECT_FALSE(loader.LoadScene2DData(builder.Build())) << "a chapter isn't a scene layout";
  builder.body.pop_back();
  EXPECT_FALSE(loader.LoadChapter(builder.Build())) << "truncated file";
  EXPECT_FALSE(loader.LoadChapter(std::nullopt)) << "missing file";
  EXPECT_FALSE(loader.LoadChapter(Bytes())) << "empty file";
}

TEST_F(DramaLoaderTest, ReadsSceneLayoutsWithOldTypeNames) {
  FileBuilder builder;
  builder.AddRawUint32(2)
      .AddRecordType("Plotvane.Player.Storlume.Scene2DData", {"width", "height", "layers"})
      .AddRecordType("Plotvane.Player.Scene2D+LayerDescription", {"name", "influence"});
  builder.AddRawUint32(0);
  builder.AddByte(0).AddInt(720).AddInt(1280).BeginList(1);
  builder.AddByte(1).AddText("back").AddFloat(0.5f);

  const std::optional<Drama::Scene2DData> scene = loader.LoadScene2DData(builder.Build());
  ASSERT_TRUE(scene);
  EXPECT_EQ(scene->height, 1280);
  EXPECT_EQ(scene->layers.at(0).name, "back");
  EXPECT_FALSE(loader.LoadChapter(builder.Build())) << "a scene layout isn't a chapter";
}

}  // namespace
}  // namespace Plotvane
