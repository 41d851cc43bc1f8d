#include <fstream>
#include <string>

#include <gmock/gmock.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include "TemporaryFolder.h"

namespace Plotvane {
namespace {

enum class Stream { Output, Errors };

/// Result of running the program storyrun.
struct Storyrun {
  int exitCode;
  /// Everything that the program has written to `stream`.
  std::string output;

  explicit Storyrun(const std::string& arguments, Stream stream = Stream::Output) {
    const char* const redirection = stream == Stream::Output ? " 2>/dev/null" : " 2>&1 >/dev/null";
    FILE* const pipe = popen((STORYRUN " " + arguments + redirection).c_str(), "r");
    char buffer[4096];
    while (std::size_t size = fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, size);
    exitCode = WEXITSTATUS(pclose(pipe));
  }
};

TEST(StoryrunTest, PrintsStoryEvents) {
  Storyrun run(STORY);
  EXPECT_EQ(run.exitCode, 0);
  EXPECT_EQ(run.output, R"(state	station
text		It rains.\nThe\tplatform is empty.
sound	music	rain.ogg
var	trust	1
wait	s2
text	Mira	Ann, you came! (2)
sound	effect	train.ogg
var	trust	2
wait	s5
text	Mira	Let us go.
wait	s6
popup	Hint	Trust opens doors.
text	Mira	This way.
wait	s11
state	crossroads
text		Where to?
choice	To the garden	choice_one_0_1
choice	To the harbour	boat
state	garden
text	Mira	I like this garden.
var	place	garden
var	trust	12
wait	g3
popup	Stay?	It is late.
state	evening
text	Mira	Good night.
sound	voice	mira/night.ogg
var	trust	11
wait	e3
var	slept	1
end	chapter
)");
}

TEST(StoryrunTest, StartsAtGivenChapterAndCommand) {
  EXPECT_EQ(Storyrun(STORY " --chapter 2").output,
            "state\tstart\ntext\t\tThe second day.\nvar\tmusic\t1\nsound\tmusic\train.ogg\n"
            "wait\ta\nend\tjump\tone\n");
  EXPECT_EQ(Storyrun(STORY " --from e5").output, "state\tevening\ntext\tMira\tGood night.\nend\tchapter\n");
  // This episode jumps between states hundreds of times without waiting.
  const Storyrun jumps(STORY " --episode 2");
  EXPECT_EQ(jumps.output.substr(jumps.output.find("state\tout")), "state\tout\nend\tepisode\n");
}

TEST(StoryrunTest, ScreenshotModeChoosesNextOptionIfSameChoiceAppearsAgain) {
  const std::string arguments = STORY " --episode 2 --chapter 4";
  EXPECT_THAT(Storyrun(arguments).output, testing::EndsWith("end\tround\thall\n"))
      << "the first option leads back to the same choice";
  const TemporaryFolder folder;
  const Storyrun withScreenshots(arguments + " --out " + folder.path.native());
  EXPECT_EQ(withScreenshots.exitCode, 0);
  EXPECT_THAT(withScreenshots.output, testing::EndsWith("state\tout\nend\tchapter\n"));
}

TEST(StoryrunTest, TakesInputFromScript) {
  const TemporaryFolder folder;
  const auto script = folder.path / "script";
  std::ofstream(script) << "# The first tap completes the text, the next one continues the story.\n"
                           "0.2 tap 10 10\n0.7 tap 10 10\n1 end\n";
  const Storyrun run(STORY " --script " + script.native());
  EXPECT_EQ(run.exitCode, 0);
  EXPECT_EQ(run.output, R"(state	station
text		It rains.\nThe\tplatform is empty.
sound	music	rain.ogg
var	trust	1
wait	s2
text	Mira	Ann, you came! (2)
sound	effect	train.ogg
var	trust	2
end	script
)");

  std::ofstream(script) << "1 dance\n";
  const Storyrun invalid(STORY " --script " + script.native(), Stream::Errors);
  EXPECT_EQ(invalid.exitCode, 2);
  EXPECT_THAT(invalid.output, testing::HasSubstr("line 1: invalid action \"1 dance\""));
}

TEST(StoryrunTest, ReportsInvalidArgumentsAndCorruptStories) {
  const struct {
    const char* arguments;
    int exitCode;
    const char* message;
  } cases[] = {
      {"", 2, "missing FOLDER"},
      {STORY " --bla 3", 2, "unknown option --bla"},
      {STORY " --chapter", 2, "--chapter needs a value"},
      {STORY " --chapter 0", 2, "invalid value \"0\" for --chapter (expected a number above 0)"},
      {STORY " --size 3x", 2, "invalid value \"3x\" for --size (expected WxH)"},
      {"/nowhere", 1, "/nowhere/drama.dat is missing or damaged"},
      {STORY " --chapter 3", 1, "there is no chapter 3; the episode has 2"},
      {STORY " --episode 5", 1, "there is no episode 5; the story has 2"},
      {STORY " --episode 2 --chapter 2", 1, "chapters/lost.bin: chapter data load error"},
      {STORY " --episode 2 --chapter 3", 1, "chapters/circle.bin: the story is stuck in state round"},
      {STORY " --from nowhere", 1, "the chapter has no command \"nowhere\""},
  };
  for (const auto& [arguments, exitCode, message] : cases) {
    const Storyrun run(arguments, Stream::Errors);
    EXPECT_EQ(run.exitCode, exitCode) << arguments;
    EXPECT_THAT(run.output, testing::HasSubstr(std::string("storyrun: ") + message + "\n"));
  }
}

TEST(StoryrunTest, DoesNotBlockIfStoryIsNamedPipe) {
  const TemporaryFolder folder;
  ASSERT_EQ(mkfifo((folder.path / "drama.dat").c_str(), 0600), 0);
  EXPECT_EQ(Storyrun(folder.path.native()).exitCode, 1);
}

}  // namespace
}  // namespace Plotvane
