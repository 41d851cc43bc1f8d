#include <gtest/gtest.h>

#include "TemporaryFolder.h"
#include "app/LocalSaveStore.h"
#include "platform/files/LocalFileStore.h"
#include "storage/BinarySerializer.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

struct LocalSaveStoreTest : testing::Test {
  LocalSaveStoreTest() {
    RegisterStoryRecordTypes(types);
    saves.Load("player", "en");
    saves.GetSaveData() = SaveData{.episodeId = "e", .chapterId = "c"};
    saves.beforeWrite = [this] { writtenPositions += saves.GetSaveData()->commandId.value_or(""); };
  }
  /// Returns the position in the file, or an empty string if there is no file.
  std::string ReadPosition(const std::string& language = "en") {
    const auto bytes = files.Read(language + "/save.data");
    if (!bytes) return "";
    return BinarySerializer(types).Deserialize<Data::LocalSaveData>(*bytes)->data->commandId.value_or("");
  }
  void MoveTo(const std::string& id) { saves.SetCommand(id, true); }
  void WaitSeconds(float seconds) {
    for (float time = 0; time < seconds; time += 0.1f) saves.Tick(0.1f);
  }

  TemporaryFolder folder;
  RecordTypes types;
  Engine engine;
  LocalFileStore files{folder.path};
  LocalSaveStore saves{engine, files, types};
  /// The ids of all written positions, without separators.
  std::string writtenPositions;
};

TEST_F(LocalSaveStoreTest, WritesAfterIdleTimeOrSeveralPositionChanges) {
  for (const char* id : {"1", "2", "3", "4", "5"}) {
    MoveTo(id);
    WaitSeconds(1);
  }
  EXPECT_EQ(ReadPosition(), "");
  saves.Tick(60);
  EXPECT_EQ(ReadPosition(), "") << "A long frame doesn't count as a pause of the player";
  WaitSeconds(1.1f);
  EXPECT_EQ(ReadPosition(), "5");
  EXPECT_EQ(writtenPositions, "5");
  for (const char* id : {"a", "b", "c", "d", "e", "f"}) MoveTo(id);
  EXPECT_EQ(ReadPosition(), "f");
  EXPECT_EQ(writtenPositions, "5f");
}

TEST_F(LocalSaveStoreTest, StoresStoryVariablesTogetherWithPosition) {
  engine.GetVariables() = {{"player", "Ida"}, {"visits", "1"}};
  MoveTo("loop");
  engine.GetVariables()["visits"] = "2";
  WaitSeconds(2.5f);
  EXPECT_EQ(saves.GetSaveData()->variables, (Engine::Variables{{"visits", "1"}}));
  MoveTo("loop");
  WaitSeconds(2.5f);
  EXPECT_EQ(saves.GetSaveData()->variables, (Engine::Variables{{"visits", "2"}}));
  EXPECT_EQ(writtenPositions, "looploop");
  MoveTo("loop");
  WaitSeconds(2.5f);
  EXPECT_EQ(writtenPositions, "looploop") << "Neither position nor variables have changed";
}

TEST_F(LocalSaveStoreTest, ReportsFailedWriteInNextTick) {
  int failures = 0;
  saves.onFailure = [&] { ++failures; };
  std::filesystem::create_directories(folder.path / "usrdata/en/save.data/obstacle");
  MoveTo("1");
  saves.Save();
  files.WaitForPendingOperations();
  EXPECT_EQ(failures, 0) << "The callback may only be called by `Tick`";
  WaitSeconds(0.5f);
  EXPECT_EQ(failures, 1);
}

TEST_F(LocalSaveStoreTest, StoresOneSavePerFolder) {
  MoveTo("english");
  saves.Load("player", "ru");
  EXPECT_EQ(ReadPosition(), "english") << "A pending position must be written before the folder changes";
  EXPECT_FALSE(saves.GetSaveData());
  saves.SetProgress({.episodeId = "e", .chapterId = "c", .commandId = "server"});
  EXPECT_EQ(ReadPosition("ru"), "server");
}

TEST_F(LocalSaveStoreTest, ReadsSaveWithOldTypeName) {
  RecordTypes oldTypes;
  oldTypes.Add<SaveData>("Plotvane.Player.Storlume.SaveData");
  oldTypes.Add<Data::LocalSaveData>("Old.LocalSaveData");
  const Data::LocalSaveData record{.data = SaveData{.commandId = "x"}};
  files.Write("ja/save.data", BinarySerializer(oldTypes).Serialize(record).value());
  saves.Load("player", "ja");
  ASSERT_TRUE(saves.GetSaveData());
  EXPECT_EQ(saves.GetSaveData()->commandId, "x");
}

}  // namespace
}  // namespace Plotvane
