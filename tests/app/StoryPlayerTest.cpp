#include "AutoPlayer.h"
#include "TemporaryFolder.h"
#include "resources/FileSystemResourceProvider.h"

namespace Plotvane {
namespace {

TEST(StoryPlayerTest, ResumedReadingEqualsAnUnbrokenOne) {
  RecordTypes types;
  RegisterStoryRecords(types);
  FileSystemResourceProvider files(TEST_DATA "/story");
  const Drama::DramaData drama = LoadDrama(files, types);
  SaveData start{.episodeId = drama.episodes[0].id, .chapterId = drama.episodes[0].chapters[0].id};

  TemporaryFolder folder;
  AutoPlayer unbroken(files, folder.path / "unbroken", drama, types);
  unbroken.PlayFrom(start);
  ASSERT_GE(unbroken.savePoints.size(), 8u);
  EXPECT_EQ(unbroken.variables["trust"], "11");

  for (const AutoPlayer::SavePoint& place : unbroken.savePoints) {
    SCOPED_TRACE("resumed at " + place.save.commandId.value_or("the start"));
    AutoPlayer resumed(files, place.data, drama, types);
    resumed.PlayFrom(place.save);
    EXPECT_EQ(resumed.variables, unbroken.variables);
    EXPECT_EQ(resumed.backlog, unbroken.backlog);
    std::vector<std::string> rest(unbroken.texts.begin() + static_cast<std::ptrdiff_t>(place.textsBefore),
                                  unbroken.texts.end());
    EXPECT_EQ(resumed.texts, rest);
  }

  // A newer version of the story has lost the place: all is read again.
  SaveData lost = start;
  lost.commandId = "gone";
  lost.variables["trust"] = "7";
  LocalFileStore(folder.path / "lost").WriteText("en/backlog", "An old line\n");
  AutoPlayer anew(files, folder.path / "lost", drama, types);
  anew.PlayFrom(lost);
  EXPECT_EQ(anew.backlog, unbroken.backlog);
  EXPECT_EQ(anew.variables, unbroken.variables);

  // Reading goes on where the disk takes nothing.
  LocalFileStore(folder.path / "full").WriteText("en/backlog", std::string(1000, '.') + "\n");
  std::filesystem::create_directories(folder.path / "full/usrdata/en/backlog.backup/in the way");
  AutoPlayer unsaved(files, folder.path / "full", drama, types);
  unsaved.PlayFrom(start);
  EXPECT_EQ(unsaved.backlog, unbroken.backlog);
}

}  // namespace
}  // namespace Plotvane
