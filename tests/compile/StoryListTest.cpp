// What story.txt says, and what the build says to it.

#include <gmock/gmock.h>

#include "StorySources.h"
#include "storage/BinarySerializer.h"
#include "story/DramaData.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

TEST(StoryListTest, TheBuildTellsWhatReadersWouldSuffer) {
  struct Case {
    const char *old, *with, *told, *file = "story.txt";
  };
  for (const Case& now : std::vector<Case>{
           {"player Robin", "player Maximiliane",
            "story.txt:4: The reader is offered only the first 10 letters"},
           {"chapter 1-1\nchapter 1-2\n", "", "story.txt:7: This season has no chapter"},
           {"episode 1 ", "episode ", "story.txt:7: Write: episode NUMBER PICTURE TITLE"},
           {"chapter 1-2", "episode 1 pictures/episode-1.webp Twice\nchapter 1-2",
            "story.txt:9: Another season has the number 1"},
           {"chapter 1-2", "chapter 1-1", "story.txt:9: This chapter stands in the list already"},
           {"player Robin\n", "", "story.txt: Readers who don't name themselves need a name"},
           {"landscape\n", "", "story.txt: The scene is wider than it's high"},
           {"Marta", "<variable plaier/>", "story.txt:5: Nothing is remembered as plaier"},
           // What the second chapter asks for, the first one remembers.
           {"chapter 1-2", "episode 2 pictures/episode-1.webp Again\nchapter 1-2",
            "1-2.txt:4: This chapter never knows rope"},
           {"-> end\n\n== no", "> UI.JumpToChapter chapterId=1-2\n\n== no",
            "1-2.txt:4: rope is never \"1\", only \"0\"", "1-1.txt"},
           {"== cove\n", "== cove\nstage cove\n", "stages.txt:2: This stage would never end", "stages.txt"},
       }) {
    const StorySources story;
    story.Replace(now.file, now.old, now.with);
    EXPECT_THAT(story.Compile(), testing::HasSubstr(now.told));
  }
  const StorySources story;
  std::filesystem::remove(story.sources / "story.txt");
  EXPECT_THAT(story.Compile(), testing::EndsWith("story.txt can't be read\n"));
}

TEST(StoryListTest, ASeasonKeepsItsIdWhereverItStands) {
  const StorySources story;
  story.Replace("story.txt", "episode 1 ",
                "episode 3 pictures/episode-2.webp The Hill\nchapter 1-2\n\nepisode 1 ");
  story.Replace("story.txt", "chapter 1-1\nchapter 1-2", "chapter 1-1");
  story.Replace("1-2.txt", "if rope", "do rope=1\nif rope");
  EXPECT_EQ(story.Compile(), "");
  RecordTypes types;
  RegisterStoryRecords(types);
  const auto drama = BinarySerializer(types).Deserialize<Drama::DramaData>(
      Files::Read(story.published / "en" / "story.dat").value());
  ASSERT_TRUE(drama);
  EXPECT_EQ(drama->orientation, Drama::DramaData::Orientation::Landscape);
  ASSERT_EQ(drama->episodes.size(), 2u);
  EXPECT_EQ(drama->episodes[0].id, "episode-3");
  EXPECT_EQ(drama->episodes[1].id, "episode-1");
}

}  // namespace
}  // namespace Plotvane
