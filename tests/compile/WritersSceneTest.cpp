// What readers see of the lines with which a chapter moves people and things.

#include <gmock/gmock.h>

#include "Draft.h"
#include "NullUiHost.h"
#include "modules/Content.h"
#include "modules/General.h"
#include "nodes/SceneFixture.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using namespace Testing;

/// Ida is a red board before a black place, as wide as a person.
constexpr const char* Scene =
    "<scene width='720' height='1280'><layer name='cast'/><TransformNode id='ida'>"
    "<ImageNode id='board' layer='cast' x='-160' w='320' h='900' r='1' g='0' b='0'/></TransformNode>"
    "<TransformNode id='place'><AnchorNode id='far' layer='cast' x='2360' y='640'/></TransformNode></scene>";

/// A reader who notes how long he waits for which words.
struct Reader : NullUiHost {
  float seconds = 0;
  std::vector<std::pair<int, std::string>> words;
  bool canTap = false;
  Action closeMessage;

  void SetText(const std::string&, const std::string& text) override {
    words.emplace_back(std::lround(seconds), text);
  }
  void SetReadyIcon(bool isShown) override { canTap = isShown; }
  void ShowMessage(const std::string&, const std::string&, Action onClose) override {
    closeMessage = std::move(onClose);
  }
};

struct WritersSceneTest : testing::Test {
  WritersSceneTest() {
    content->SetUiHost(&reader);
    played.engine.RegisterModule(std::make_shared<General>(played.engine));
    played.engine.RegisterModule(content, false, -100);
  }

  void Read(const std::string& parts) {
    Draft draft;
    draft.Compile(parts, Scene);
    for (const char* name : {"effects/effects.json", "effects/atlas.json", "pictures/effects.webp"})
      played.files.contents[name] = Files::Read(std::filesystem::path(SOURCES) / name).value();
    played.layout = draft.layout.data;
    played.chapter = draft.chapter;
    played.Play();
  }

  void Pass(float seconds) {
    played.Frame(seconds);
    reader.seconds += seconds;
  }

  /// A frame, and a tap when the story waits for one. Whether there was a tap.
  bool ReadOn() {
    Pass(0.1F);
    // Between two parts the arrow is there for a moment, too.
    ready = reader.canTap ? ready + 1 : 0;
    if (ready < 3) return false;
    played.engine.QueueTap();
    ready = 0;
    return true;
  }

  /// The columns of the window in which somebody is seen; none when nobody is.
  std::optional<std::pair<int, int>> FindIda() {
    const Image shot = played.TakeScreenshot();
    std::optional<std::pair<int, int>> seen;
    for (int x = 0; x < shot.width; ++x) {
      const Pixel pixel = PixelAt(shot, x, 20);
      if (pixel.r < 30) continue;
      EXPECT_THAT(pixel, IsColor({255, 0, 0})) << "at " << x;
      seen = {seen ? seen->first : x, x};
    }
    return seen;
  }

  Reader reader;
  int ready = 0;
  SceneFixture played;
  const std::shared_ptr<Content> content = std::make_shared<Content>(played.engine);
};

TEST_F(WritersSceneTest, PeopleWalkInAndOutWhateverTheWindowShows) {
  struct Case {
    int width;
    const char *camera, *x;
  };
  for (const Case& now : {Case{72, "XY x=0", "215"},
                          {228, "XY x=0", "215"},
                          {228, "XY x=0", "500"},
                          {228, "XY x=2000", "2300"},
                          {228, "ID targetID=place anchor=far", "1900"}}) {
    SCOPED_TRACE(testing::Message() << now.width << " pixels, x=" << now.x);
    played.ResizeWindow(now.width, 128);
    Read("== one\nstage here\n> Scene2D.AddObject objectID=place descriptionID=place\n> Scene2D.MoveCamera" +
         std::string(now.camera) + "\nenter ida x=" + now.x +
         "\npause 2\nleave ida\npause 2\n> UI.ChapterEnd");
    std::optional<std::pair<int, int>> last;
    int comings = 0;
    for (int frame = 0; frame < 250; ++frame, Pass(0.02F)) {
      const auto seen = FindIda();
      const auto isAtEdge = [&](const auto& place) {
        return place->first == 0 || place->second == now.width - 1;
      };
      if (seen && !last) {
        ++comings;
        EXPECT_TRUE(isAtEdge(seen)) << "she comes at " << seen->first;
      } else if (last && !seen) {
        EXPECT_TRUE(isAtEdge(last)) << "she goes at " << last->first;
      } else if (seen && !isAtEdge(seen)) {
        EXPECT_LT(std::abs(seen->first - last->first), 12) << "a jump in frame " << frame;
      }
      last = seen;
    }
    EXPECT_EQ(comings, 1);
    EXPECT_FALSE(last);
  }
}

TEST_F(WritersSceneTest, WhatIsHiddenIsGone) {
  played.ResizeWindow(228, 128);
  for (const char* way : {"Fade", "Flip", "PopBottom", "PopLeft", "PopRight"}) {
    Read("== one\nstage here\ncast ida x=300\nhide ida by " + std::string(way) +
         "\npause 1\n> UI.ChapterEnd");
    EXPECT_TRUE(FindIda());
    Pass(2);
    EXPECT_FALSE(FindIda()) << way;
  }
}

TEST_F(WritersSceneTest, EffectsGoWithTheirPlace) {
  Read(
      "== one\nstage here\neffect touch x=360 y=640\npause 1\n-> two by Fade\n== two\nstage here\n: Dark.\n"
      "> UI.ChapterEnd");
  const auto isDark = [&] {
    const Image shot = played.TakeScreenshot();
    return std::ranges::all_of(shot.pixels, [](int part) { return part < 20 || part == 255; });
  };
  while (reader.seconds < 0.9F) Pass(0.1F);
  EXPECT_FALSE(isDark());
  while (reader.seconds < 1.9F) Pass(0.1F);
  EXPECT_TRUE(isDark());
}

TEST_F(WritersSceneTest, WordsComeBehindTheirPause) {
  Read(
      "== one\nstage here\nida: One.\npause 3\nida: Two.\n> Scene2D.CameraColor layers=cast\npause 2\n"
      ": Three.\n> UI.WaitInput\ntext: Four.\npause 2\n-> two\n== two\nstage here\npause 1.3\n: Five.\n"
      "> UI.ChapterEnd");
  for (int frame = 0; frame < 200; ++frame) {
    if (ReadOn()) reader.seconds = 0;
  }
  EXPECT_THAT(reader.words, testing::ElementsAre(testing::Pair(0, "One."), testing::Pair(3, "Two."),
                                                 testing::Pair(2, "Three."), testing::Pair(0, "Four."),
                                                 testing::Pair(4, "Five.")));
}

TEST_F(WritersSceneTest, ThePartBelowFollowsWhateverEndsTheOneAbove) {
  for (const std::string end :
       {"popup A | One.", "popup A | One.\npopup B | Two.", "popup A | One.\npause 1", "> UI.Popup text=One.",
        "popup A | One.\ncast ida", "pause 1", ": One.", "text: One.\npause 1", "> UI.WaitInput",
        "cast ida\ntouch ida -> one\n: One."}) {
    reader.words.clear();
    Read("== one\nstage here\n" + end + "\n== two\nstage here\n: Here.\n> UI.ChapterEnd");
    const auto isThere = [&] { return !reader.words.empty() && reader.words.back().second == "Here."; };
    for (int frame = 0; frame < 100 && !isThere(); ++frame) {
      if (const auto close = std::exchange(reader.closeMessage, {})) close();
      ReadOn();
    }
    EXPECT_TRUE(isThere()) << end;
  }
}

TEST(WritersChangeOfPlaceTest, ShowsWhoIsThereAndLeavesFilmsAndEffectsToTheNextPart) {
  Draft draft;
  draft.Compile(
      "== one\nstage here\n-> two by Fade\n== two\nstage here\neffect touch x=360 y=640\n"
      "> Scene2D.Video path=videos/flood.mp4 layer=cast\n> Scene2D.MoveCameraXY x=9 time=1\n"
      "cast ida x=360\n: Here.\n> UI.ChapterEnd",
      Scene);
  int people = 0, others = 0;
  for (const CommandPtr& command : draft.chapter.states[0].commands) {
    people += dynamic_cast<const Commands::Scene2D::AddObject*>(command.get()) != nullptr;
    others += dynamic_cast<const Commands::Scene2D::Particles*>(command.get()) ||
              dynamic_cast<const Commands::Scene2D::Video*>(command.get());
  }
  EXPECT_EQ(people, 1);
  EXPECT_EQ(others, 0);
}

TEST(WritersSignTest, ShowsSeveralWordsInTheReadersLanguage) {
  Draft draft;
  draft.Compile(
      "== one\nstage here\n> Scene2D.AddObject objectID=door descriptionID=sign\n"
      "> Scene2D.SetObjectVars objectID=door variables=line:Closed, sorry\n  ja 本日休業\n"
      "> Scene2D.SetObjectVars objectID=door variables=line:Back at 8\n> Scene2D.SetObjectVars objectID=door "
      "variables=line:Merci\u00A0!\n> UI.ChapterEnd",
      "<scene width='720' height='1280'><layer name='cast'/>"
      "<TextNode id='sign' layer='cast' variable='line' fontSize='16'/></scene>");
  std::vector<std::string> words;
  for (const CommandPtr& command : draft.chapter.states[0].commands) {
    const auto* set = dynamic_cast<const Commands::Scene2D::SetObjectVars*>(command.get());
    if (set) words.push_back(set->variables.at("line"));
  }
  EXPECT_THAT(words, testing::ElementsAre("本日休業", "Back at 8", "Merci\u00A0!"));
}

}  // namespace
}  // namespace Plotvane
