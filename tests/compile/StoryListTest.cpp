// Tests of story.txt, and of checks that concern several files of a story.

#include <gmock/gmock.h>

#include "StorySources.h"
#include "storage/BinarySerializer.h"
#include "story/DramaData.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

TEST(StoryListTest, ReportsErrorsWithFileAndLine) {
  /// Replaces a text in a file of the small test story.
  struct Mistake {
    const char *original, *replacement, *expectedMessage, *file = "story.txt";
  };
  for (const Mistake& mistake : std::vector<Mistake>{
           {"player Robin", "player Maximiliane",
            "story.txt:4: warning: only the first 10 characters of this name are used: Maximiliane"},
           {"landscape\n", "", "story.txt:1: warning: the scene is wider than it is high"},
           {"chapter 1-1\nchapter 1-2\n", "", "story.txt:7: error: this episode has no chapter"},
           {"episode 1 ", "episode ", "story.txt:7: error: expected: episode NUMBER IMAGE TITLE"},
           {"chapter 1-2", "episode 1 pictures/episode-1.webp Twice\nchapter 1-2",
            "story.txt:9: error: another episode has the number 1"},
           {"chapter 1-2", "chapter 1-1", "story.txt:9: error: this chapter is already listed"},
           {"package cove", "package demo/cove", "story.txt:3: error: expected: package NAME"},
           {"player Robin\n", "", "story.txt:1: error: missing name for players who don't enter one"},
           {"chapter 1-2", "chapters 1-2", "story.txt:9: error: unknown keyword \"chapters\""},
           {"Marta", "<variable plaier/>", "story.txt:5: error: unknown variable \"plaier\""},
           // The second chapter reads a variable that the first one sets.
           {"chapter 1-2", "episode 2 pictures/episode-1.webp Again\nchapter 1-2",
            "1-2.txt:4: error: variable \"rope\" is never set before this chapter"},
           {"-> end\n\n== no", "> UI.JumpToChapter chapterId=1-2\n\n== no",
            "1-2.txt:4: error: variable \"rope\" is never 1; the story only sets it to 0", "1-1.txt"},
           // The second chapter must not get an error about an unknown variable.
           {"> UI.ChapterEnd", "-> landing", "1-1.txt:2: warning: the end of the chapter", "1-1.txt"},
           {"== cove\n", "== cove\nstage cove\n", "stages.txt:2: error: this stage includes itself",
            "stages.txt"},
       }) {
    const StorySources story;
    story.Replace(mistake.file, mistake.original, mistake.replacement);
    EXPECT_THAT(story.CompileToOutputFolder(), testing::HasSubstr(mistake.expectedMessage));
  }
}

TEST(StoryListTest, ReportsMissingStoryList) {
  const StorySources story;
  const std::string file = story.sources / "story.txt";
  std::filesystem::remove(file);
  EXPECT_EQ(story.CompileToOutputFolder(), "error: file " + file + " not found\n");
}

TEST(StoryListTest, DerivesEpisodeIdsFromEpisodeNumbers) {
  const StorySources story;
  story.Replace("story.txt", "episode 1 ",
                "episode 3 pictures/episode-2.webp The Hill\nchapter 1-2\n\nepisode 1 ");
  story.Replace("story.txt", "chapter 1-1\nchapter 1-2", "chapter 1-1");
  story.Replace("1-2.txt", "if rope", "do rope=1\nif rope");
  EXPECT_EQ(story.CompileToOutputFolder(), "");
  RecordTypes types;
  RegisterStoryRecordTypes(types);
  const auto drama = BinarySerializer(types).Deserialize<Drama::DramaData>(
      Files::Read(story.outputFolder / "en" / "story.dat").value());
  ASSERT_TRUE(drama);
  EXPECT_EQ(drama->orientation, Drama::DramaData::Orientation::Landscape);
  ASSERT_EQ(drama->episodes.size(), 2u);
  EXPECT_EQ(drama->episodes[0].id, "episode-3");
  EXPECT_EQ(drama->episodes[1].id, "episode-1");
}

}  // namespace
}  // namespace Plotvane
