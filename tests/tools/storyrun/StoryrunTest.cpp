#include <fstream>
#include <string>

#include <gmock/gmock.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include "TemporaryFolder.h"

namespace Plotvane {
namespace {

struct Storyrun {
  enum Kept { Events, Messages };
  int exitCode;
  std::string output;

  explicit Storyrun(const std::string& arguments, Kept kept = Events) {
    const char* redirection = kept == Events ? " 2>/dev/null" : " 2>&1 >/dev/null";
    FILE* pipe = popen((STORYRUN " " + arguments + redirection).c_str(), "r");
    char buffer[4096];
    while (std::size_t size = fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, size);
    exitCode = WEXITSTATUS(pclose(pipe));
  }
};

TEST(StoryrunTest, PlaysAStoryThatAnotherProgramWrote) {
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

TEST(StoryrunTest, PlaysOtherChaptersAndFromACommand) {
  EXPECT_EQ(Storyrun(STORY " --chapter 2").output,
            "state\tstart\ntext\t\tThe second day.\nwait\ta\nend\tjump\tone\n");
  EXPECT_EQ(Storyrun(STORY " --from e5").output, "state\tevening\ntext\tMira\tGood night.\nend\tchapter\n");
  // States that lead to each other within one moment, hundreds of times.
  Storyrun circles(STORY " --episode 2");
  EXPECT_EQ(circles.output.substr(circles.output.find("state\tout")), "state\tout\nend\tepisode\n");
}

TEST(StoryrunTest, TakesTheNextAnswerForPicturesWhereTheStoryComesBack) {
  EXPECT_THAT(Storyrun(STORY " --episode 2 --chapter 4").output, testing::EndsWith("end\tround\thall\n"));
  const TemporaryFolder folder;
  const std::string out = " --out " + folder.path.native();
  const Storyrun hall(STORY " --episode 2 --chapter 4" + out);
  EXPECT_EQ(hall.exitCode, 0);
  EXPECT_THAT(hall.output, testing::EndsWith("state\tout\nend\tchapter\n"));
}

TEST(StoryrunTest, FollowsAScript) {
  TemporaryFolder folder;
  auto script = folder.path / "script";
  std::ofstream(script)
      << "# The first tap shows all there is, the next one goes on.\n0.2 tap 10 10\n0.7 tap 10 10\n1 end\n";
  Storyrun run(STORY " --script " + script.native());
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
  EXPECT_EQ(Storyrun(STORY " --script " + script.native()).exitCode, 2);
}

TEST(StoryrunTest, SaysWhatIsWrong) {
  const struct {
    const char* arguments;
    int exitCode;
    const char* message;
  } cases[] = {
      {"", 2, "which folder?"},
      {STORY " --bla 3", 2, "unknown option --bla"},
      {STORY " --chapter", 2, "--chapter needs a value"},
      {STORY " --chapter 0", 2, "\"0\" is no value for --chapter"},
      {STORY " --size 3x", 2, "\"3x\" is no value for --size"},
      {"/nowhere", 1, "/nowhere/drama.dat is missing or damaged"},
      {STORY " --chapter 3", 1, "the last chapter is number 2"},
      {STORY " --episode 2 --chapter 2", 1, "chapters/lost.bin: chapter data load error"},
      {STORY " --episode 2 --chapter 3", 1, "chapters/circle.bin: the story does not go on from state round"},
      {STORY " --from nowhere", 1, "the chapter has no command nowhere"},
  };
  for (const auto& wrong : cases) {
    Storyrun run(wrong.arguments, Storyrun::Messages);
    EXPECT_EQ(run.exitCode, wrong.exitCode) << wrong.arguments;
    EXPECT_THAT(run.output, testing::HasSubstr(std::string("storyrun: ") + wrong.message + "\n"));
  }
}

TEST(StoryrunTest, WaitsForNobodyWhoWritesTheStory) {
  TemporaryFolder folder;
  ASSERT_EQ(mkfifo((folder.path / "drama.dat").c_str(), 0600), 0);
  EXPECT_EQ(Storyrun(folder.path.native()).exitCode, 1);
}

}  // namespace
}  // namespace Plotvane
