// Plays compiled chapters and checks what players see.

#include <gmock/gmock.h>

#include "ChapterFixture.h"
#include "NullUiHost.h"
#include "modules/Content.h"
#include "modules/General.h"
#include "nodes/SceneFixture.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using namespace Testing;

/// The character "ida" is a red rectangle, as wide as a person. "place" has an anchor far to the right.
constexpr const char* Scene =
    "<scene width='720' height='1280'><layer name='cast'/><TransformNode id='ida'>"
    "<ImageNode id='board' layer='cast' x='-160' w='320' h='900' r='1' g='0' b='0'/></TransformNode>"
    "<TransformNode id='place'><AnchorNode id='far' layer='cast' x='2360' y='640'/></TransformNode></scene>";

/// Records the texts of the story.
struct TextRecorder : NullUiHost {
  // Time in seconds. Step() advances it, and a test may set it back to 0 to measure from the last
  // tap.
  float seconds = 0;
  /// Each text with the time at which it appeared, in whole seconds.
  std::vector<std::pair<int, std::string>> texts;
  bool isReadyForTap = false;
  Action closePopup;

  void SetText(const std::string&, const std::string& text) override {
    texts.emplace_back(std::lround(seconds), text);
  }
  void SetReadyIcon(bool isShown) override { isReadyForTap = isShown; }
  void ShowMessage(const std::string& /*title*/, const std::string& /*text*/, Action onClose) override {
    // Keeps the callback instead of calling it, so that the test decides when the popup closes.
    closePopup = std::move(onClose);
  }
};

// Members are initialized in the order of their declaration, before the constructor's body runs.
// "content" needs player.engine and must come after "player". "recorder" comes first so that it is
// destroyed last, because "content" is given its address.
struct CompiledSceneTest : testing::Test {
  CompiledSceneTest() {
    content->SetUiHost(&recorder);
    player.engine.RegisterModule(std::make_shared<General>(player.engine));
    player.engine.RegisterModule(content, false, -100);
  }

  /// Compiles a chapter with the scene above and starts it.
  void Play(const std::string& chapterText) {
    // The fixture ends with this method, so the player gets its own copies of the layout and the
    // chapter.
    ChapterFixture fixture;
    fixture.Compile(chapterText, Scene);
    for (const char* name : {"effects/effects.json", "effects/atlas.json", "pictures/effects.webp"})
      player.files.contents[name] = Files::Read(std::filesystem::path(SOURCES) / name).value();
    player.layout = fixture.layout.data;
    player.chapter = fixture.chapter;
    player.Play();
  }

  void Step(float seconds) {
    // The clock moves on after the frame, so a text that appears during the frame gets the time at
    // which the frame began.
    player.RunFrame(seconds);
    recorder.seconds += seconds;
  }

  /// Runs a frame. Taps and returns true if the story is waiting for a tap.
  bool StepAndTap() {
    Step(0.1F);
    // The icon also appears for a moment between two parts.
    constexpr int MinFramesWithIcon = 3;
    // Counts frames in a row: shown, shown, hidden, shown gives 1, not 3. With steps of 0.1
    // seconds, the tap comes in the third such frame, and counting starts again.
    framesWithIcon = recorder.isReadyForTap ? framesWithIcon + 1 : 0;
    if (framesWithIcon < MinFramesWithIcon) return false;
    player.engine.QueueTap();
    framesWithIcon = 0;
    return true;
  }

  /// The first and the last column of an area, in pixels.
  struct Range {
    int first = 0, last = 0;
  };
  /// Returns the columns in which the character is visible, or no value if there are none.
  std::optional<Range> FindIda() {
    const Image screenshot = player.TakeScreenshot();
    std::optional<Range> visible;
    for (int x = 0; x < screenshot.width; ++x) {
      // One row is enough because the character is an upright rectangle, but she must cross row 20
      // to be found.
      const Pixel pixel = PixelAt(screenshot, x, 20);
      // Dark pixels count as background. Brighter ones must match the full red, so a half-faded
      // character fails the test.
      if (pixel.r < 30) continue;
      EXPECT_THAT(pixel, IsColor({255, 0, 0})) << "in column " << x;
      // The first hit stays and the last one moves on: hits in columns 4, 5 and 6 end as the range
      // 4 to 6.
      visible = Range{visible ? visible->first : x, x};
    }
    return visible;
  }

  TextRecorder recorder;
  int framesWithIcon = 0;
  SceneFixture player;
  const std::shared_ptr<Content> content = std::make_shared<Content>(player.engine);
};

TEST_F(CompiledSceneTest, CharactersEnterAndLeaveAtScreenEdgeForAllScreenWidths) {
  struct Case {
    int screenWidth;
    const char *camera, *x;
  };
  // 72 by 128 pixels has the proportions of the 720 by 1280 scene, and 228 pixels is far wider.
  // The last two cases move the camera away from 0, once by coordinates and once by an anchor, so
  // the edges must be found relative to the camera.
  for (const Case& test : {Case{72, "XY x=0", "215"},
                           {228, "XY x=0", "215"},
                           {228, "XY x=0", "500"},
                           {228, "XY x=2000", "2300"},
                           {228, "ID targetID=place anchor=far", "1900"}}) {
    SCOPED_TRACE(testing::Message() << test.screenWidth << " pixels, x=" << test.x);
    player.ResizeWindow(test.screenWidth, 128);
    Play("== one\nstage here\n> Scene2D.AddObject objectID=place descriptionID=place\n> Scene2D.MoveCamera" +
         std::string(test.camera) + "\nenter ida x=" + test.x +
         "\npause 2\nleave ida\npause 2\n> UI.ChapterEnd");
    const auto isAtEdge = [&](const Range& range) {
      return range.first == 0 || range.last == test.screenWidth - 1;
    };
    std::optional<Range> previous;
    int entranceCount = 0;
    // 250 frames of 0.02 seconds make 5 seconds. The two pauses take 4 of them, which leaves time
    // for her to be gone at the end.
    for (int frame = 0; frame < 250; ++frame) {
      const std::optional<Range> current = FindIda();
      if (current && !previous) {
        ++entranceCount;
        EXPECT_TRUE(isAtEdge(*current)) << "she appears in column " << current->first;
      } else if (previous && !current) {
        EXPECT_TRUE(isAtEdge(*previous)) << "she disappears in column " << previous->first;
      } else if (current && !isAtEdge(*current)) {
        // A previous range exists here, because the first branch takes the frames without one. At
        // an edge the window cuts the range off, so her movement is only checked in between, with
        // a limit of 11 pixels per frame.
        EXPECT_LT(std::abs(current->first - previous->first), 12) << "she jumps in frame " << frame;
      }
      previous = current;
      Step(0.02F);
    }
    // 0 means that she never appeared, and 2 or more that she vanished and came back. "previous"
    // now holds the result of the last frame checked.
    EXPECT_EQ(entranceCount, 1);
    EXPECT_FALSE(previous) << "she is still visible at the end";
  }
}

TEST_F(CompiledSceneTest, HidingWithAnyTransitionRemovesObject) {
  player.ResizeWindow(228, 128);
  for (const std::string transition : {"Fade", "Flip", "PopBottom", "PopLeft", "PopRight"}) {
    Play("== one\nstage here\ncast ida x=300\nhide ida by " + transition + "\npause 1\n> UI.ChapterEnd");
    // Without this check, the one after the step would also pass for a character who was never
    // shown.
    EXPECT_TRUE(FindIda());
    // A single frame of two seconds goes well past the pause of one second.
    Step(2);
    EXPECT_FALSE(FindIda()) << transition;
  }
}

TEST_F(CompiledSceneTest, TransitionToNextStateRemovesEffects) {
  Play(
      "== one\nstage here\neffect touch x=360 y=640\npause 1\n-> two by Fade\n== two\nstage here\n: Dark.\n"
      "> UI.ChapterEnd");
  const auto isScreenBlack = [&] {
    const Image screenshot = player.TakeScreenshot();
    return std::ranges::all_of(screenshot.pixels, [](int channel) { return channel < 20 || channel == 255; });
  };
  while (recorder.seconds < 0.9F) Step(0.1F);
  // The pause ends at 1 second, so 0.9 is still in the first state. The second look at 1.9 seconds
  // leaves the fade almost a second.
  EXPECT_FALSE(isScreenBlack()) << "the effect must be visible before the transition";
  while (recorder.seconds < 1.9F) Step(0.1F);
  EXPECT_TRUE(isScreenBlack());
}

TEST_F(CompiledSceneTest, TextsWaitForPrecedingPauses) {
  Play(
      "== one\nstage here\nida: One.\npause 3\nida: Two.\n> Scene2D.CameraColor layers=cast\npause 2\n"
      ": Three.\n> UI.WaitInput\ntext: Four.\npause 2\n-> two\n== two\nstage here\npause 1.3\n: Five.\n"
      "> UI.ChapterEnd");
  for (int frame = 0; frame < 200; ++frame) {
    const bool hasTapped = StepAndTap();
    // Each tap restarts the clock, so the expected times count from the last tap, not from the
    // start of the chapter.
    if (hasTapped) recorder.seconds = 0;
  }
  // "Five." follows "Four." without a tap, so both pauses add up across the change of state: 2 +
  // 1.3 = 3.3 seconds. The change itself takes some time too, and the sum is rounded to 4.
  EXPECT_THAT(recorder.texts, testing::ElementsAre(testing::Pair(0, "One."), testing::Pair(3, "Two."),
                                                   testing::Pair(2, "Three."), testing::Pair(0, "Four."),
                                                   testing::Pair(4, "Five.")));
}

TEST_F(CompiledSceneTest, ContinuesWithNextStateAfterEveryKindOfCommand) {
  // None of these endings has a plain jump to "two", so the story must get there by itself once
  // popups are closed and taps are made.
  for (const std::string lastLines :
       {"popup A | One.", "popup A | One.\npopup B | Two.", "popup A | One.\npause 1", "> UI.Popup text=One.",
        "popup A | One.\ncast ida", "pause 1", ": One.", "text: One.\npause 1", "> UI.WaitInput",
        "cast ida\ntouch ida -> one\n: One."}) {
    // A "Here." left over from the previous round would end the loop below before its first frame.
    recorder.texts.clear();
    Play("== one\nstage here\n" + lastLines + "\n== two\nstage here\n: Here.\n> UI.ChapterEnd");
    const auto isInNextState = [&] {
      return !recorder.texts.empty() && recorder.texts.back().second == "Here.";
    };
    for (int frame = 0; frame < 100 && !isInNextState(); ++frame) {
      // The callback is taken out before it is called, so each popup is closed once, and a second
      // popup that opens during the call can store its own callback without losing it.
      if (const auto closePopup = std::exchange(recorder.closePopup, {})) closePopup();
      StepAndTap();
    }
    EXPECT_TRUE(isInNextState()) << lastLines;
  }
}

TEST(CompiledTransitionTest, TransitionShowsCharactersButNoEffectsOfNextState) {
  ChapterFixture fixture;
  fixture.Compile(
      "== one\nstage here\n-> two by Fade\n== two\nstage here\neffect touch x=360 y=640\n"
      "> Scene2D.Video path=videos/flood.mp4 layer=cast\n> Scene2D.MoveCameraXY x=9 time=1\n"
      "cast ida x=360\n: Here.\n> UI.ChapterEnd",
      Scene);
  int characterCount = 0, effectCount = 0;
  // Looks at the compiled commands without playing them. State "one" casts nobody itself, so the
  // single object counted here must come from the preview of "two" for the fade. The effect and
  // the video of "two" must not be in this list.
  for (const CommandPtr& command : fixture.chapter.states[0].commands) {
    if (dynamic_cast<const Commands::Scene2D::AddObject*>(command.get())) ++characterCount;
    if (dynamic_cast<const Commands::Scene2D::Particles*>(command.get())) ++effectCount;
    if (dynamic_cast<const Commands::Scene2D::Video*>(command.get())) ++effectCount;
  }
  EXPECT_EQ(characterCount, 1);
  EXPECT_EQ(effectCount, 0);
}

TEST(CompiledTextNodeTest, TranslatesVariableValuesThatContainSpaces) {
  ChapterFixture fixture;
  fixture.Compile(
      "== one\nstage here\n> Scene2D.AddObject objectID=door descriptionID=sign\n"
      "> Scene2D.SetObjectVars objectID=door variables=line:Closed, sorry\n  ja 本日休業\n"
      "> Scene2D.SetObjectVars objectID=door variables=line:Back at 8\n> Scene2D.SetObjectVars objectID=door "
      "variables=line:Merci\u00A0!\n> UI.ChapterEnd",
      "<scene width='720' height='1280'><layer name='cast'/>"
      "<TextNode id='sign' layer='cast' variable='line' fontSize='16'/></scene>");
  std::vector<std::string> texts;
  for (const CommandPtr& command : fixture.chapter.states[0].commands) {
    const auto* set = dynamic_cast<const Commands::Scene2D::SetObjectVars*>(command.get());
    // at() throws if the variable is missing, so a value stored under another name fails the test
    // too.
    if (set) texts.push_back(set->variables.at("line"));
  }
  // The chapter is compiled in Japanese: the first value has a translation and is replaced as a
  // whole, including its comma and space. The other two have none and stay as written, with the
  // no-break space intact.
  EXPECT_THAT(texts, testing::ElementsAre("本日休業", "Back at 8", "Merci\u00A0!"));
}

}  // namespace
}  // namespace Plotvane
