#include "Reader.h"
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
  Reader unbroken(files, folder.path / "unbroken", drama, types);
  unbroken.Read(start);
  ASSERT_GE(unbroken.places.size(), 8u);
  EXPECT_EQ(unbroken.variables["trust"], "11");

  for (const Reader::Place& place : unbroken.places) {
    SCOPED_TRACE("resumed at " + place.save.commandId.value_or("the start"));
    Reader resumed(files, place.data, drama, types);
    resumed.Read(place.save);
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
  Reader anew(files, folder.path / "lost", drama, types);
  anew.Read(lost);
  EXPECT_EQ(anew.backlog, unbroken.backlog);
  EXPECT_EQ(anew.variables, unbroken.variables);

  // Reading goes on where the disk takes nothing.
  LocalFileStore(folder.path / "full").WriteText("en/backlog", std::string(1000, '.') + "\n");
  std::filesystem::create_directories(folder.path / "full/usrdata/en/backlog.backup/in the way");
  Reader unsaved(files, folder.path / "full", drama, types);
  unsaved.Read(start);
  EXPECT_EQ(unsaved.backlog, unbroken.backlog);
}

}  // namespace
}  // namespace Plotvane
