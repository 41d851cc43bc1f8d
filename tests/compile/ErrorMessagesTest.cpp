// Tests that the compiler finds mistakes in chapters and scenes.

#include <gmock/gmock.h>

#include "ChapterFixture.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using testing::AllOf, testing::ContainsRegex, testing::EndsWith, testing::HasSubstr, testing::StartsWith;

/// Compiles a chapter with the given text from line 5 on, and a scene with the given node in line 4. Returns
/// the errors or, if there are none, the first warning. The folder is removed from the first message.
std::string CompileWith(const std::string& chapterLines, const std::string& sceneNode = "") {
  ChapterFixture fixture;
  const std::size_t folderLength = fixture.folder.path.string().size() + 1;
  try {
    fixture.Compile("== one\nstage later\ncast ida\nida: Hello.\n" + chapterLines +
                        "\n== two\nstage here\n> UI.ChapterEnd\n",
                    "<scene width='720' height='1280'>\n<layer name='cast'/>\n"
                    "<TransformNode id='ida'><VariantsNode id='look' name='face'>"
                    "<TransformNode for='calm' id='calm'/><TransformNode for='glad' "
                    "id='glad'/></VariantsNode></TransformNode>\n" +
                        sceneNode + "</scene>");
  } catch (const Compile::StoryError& error) {
    return std::string(error.what()).substr(folderLength);
  }
  return fixture.warnings.empty() ? "" : fixture.warnings.front().substr(folderLength);
}

/// Expects an error or a warning for each text. A text has one or two lines, and the mistake can be in
/// either.
void ExpectMistakes(const std::vector<std::string>& texts) {
  for (const std::string& text : texts)
    EXPECT_THAT(CompileWith(text), ContainsRegex("^c\\.txt:[56]: (error|warning): ")) << text;
}

void ExpectNoMistakes(const std::vector<std::string>& texts) {
  for (const std::string& text : texts) EXPECT_EQ(CompileWith(text), "") << text;
}

TEST(ErrorMessagesTest, ReportsUnknownNamesInCommandsAndTexts) {
  ExpectNoMistakes({"ida calm: How are you?"});
  ExpectMistakes({
      "ida clam: How are you?",
      "ira: How are you?",
      "-> three",
      "show rope x=1 y=2",
      "effect twinkel x=1 y=2",
      "stage",
      "leave",
      "> Audio.PlaySFX name=sounds/chimes.ogg",
      "> Audio.PlaySFX name=chime",
      "> Scene2D.CameraColor layers=cats",
      "> Scene2D.MoveCameraID targetID=ida anchor=hand",
      "> Scene2D.MoveObjectXY objectID=idea x=1",
      "> Scene2D.AnimateObject objectID=ida animation=wave",
      "> Condition condition=fun>1 nextID=two elseID=tow",
      "ida: I am <variable plaier/>.",
      "> UI.JumpToChapter chapterId=9-9",
  });
}

TEST(ErrorMessagesTest, SuggestsSimilarNames) {
  const std::vector<std::pair<std::string, std::string>> suggestions{
      {"-> tow", "two"},
      {"Ida: Hello.", "ida"},
      {"cast iad", "ida"},
      {"do look=funn", "fun"},
      {"> Audio.PlaySFX name=chime.ogg", "sounds/chime.ogg"},
      {"> Audio.PlaySFX name=sound/chime.ogg", "sounds/chime.ogg"},
  };
  for (const auto& [text, suggestion] : suggestions)
    EXPECT_THAT(CompileWith(text), EndsWith("; did you mean \"" + suggestion + "\"?")) << text;
  EXPECT_THAT(CompileWith("-> three"), EndsWith("no part \"three\""));
}

TEST(ErrorMessagesTest, WarnsAboutTextsThatDoNotFitOnScreen) {
  const auto makeText = [](int lineCount) {
    std::string text = ": Sea.\n  ja ";
    for (int i = 0; i < lineCount; ++i) text += "あいうえおかきくけこさしすせそたちつ";
    return text;
  };
  const std::string options = "\n? two: Yes.\n? two: No.\n? two: Perhaps.\n? two: Never.";
  EXPECT_EQ(CompileWith(makeText(12)), "");
  EXPECT_EQ(CompileWith(makeText(8) + options), "");
  EXPECT_THAT(CompileWith(makeText(12) + options),
              AllOf(StartsWith("c.txt:5: warning: the translation \"ja\" needs about 12 lines"),
                    HasSubstr("with the options")));
  EXPECT_THAT(CompileWith(makeText(20)),
              StartsWith("c.txt:5: warning: the translation \"ja\" needs about 20 lines"));
}

TEST(ErrorMessagesTest, ReportsInvalidFields) {
  ExpectMistakes({
      "> Audio.PlaySFX",
      "> Audio.PlaySFX name=pictures/rope.webp",
      "> Scene2D.Video path=sounds/chime.ogg layer=cast",
      "> Scene2D.MoveCameraIDS targetID=ida scale=1.5",
      "> Scene2D.MoveObjectXY objectID=ida x = 1",
      "pause 1,5",
      "hide ida Flip",
      "> Jump",
      "> Condition condition=fun>1 nextID=two",
      "> UI.Choice text=Two.",
      "->",
  });
}

TEST(ErrorMessagesTest, ReportsInvalidAndAmbiguousExpressions) {
  ExpectMistakes({
      "if rope==1 -> two else two",
      "if look=\"glad\" -> two else two",
      "if look==\"glad -> two else two",
      "if (look==\"glad\" || fun>1) && fun<3 -> two else two",
      "if (look==0 || fun>1) && fun<3 -> two else two",
      "if -> two else two",
      "if look==\"gald\" -> two else two",
      "? two if fun==: Two.",
      "? two if (fun==1: Two.",
      "? two if: Two.",
      "? two fun==1: Two.",
      "? two if look!=1: Two.",
      "do item=rope",
      "do zähler=1",
      "do look=„glad“",
      "do fun 1",
      "do fun=",
      "do fun==1",
      "do fun=1.5",
      "do fun=(fun==1)",
      "do fun=" + std::string(30'000, '(') + "1" + std::string(30'000, ')'),
  });
  ExpectNoMistakes({
      "if fun=1 && look!=\"glad\" || fun+1>=-2 -> two else two",
      "if (fun==1 || fun>3) && fun -> two else two",
      "do fun=fun*(2+fun)",
      "do fun--",
      "do look=\"so \" .. look",
      "> Condition condition=fun>1 nextID=two elseID=two",
      "? two if fun: Two.\n? two: Two, too.",
  });
}

TEST(ErrorMessagesTest, ReportsInvalidChoices) {
  ExpectMistakes({
      "?12 two: For twelve.\n?15 two: For fifteen.\n? two: For nothing.",
      "?0 two: For nothing.",
      "?1.5 two: For a little.\n? two: For nothing.",
      "? : Nowhere.",
      "yesno Shall we? | Yes or no?",
      // Players without rubies couldn't continue, nor those for whom the condition is false.
      "?12 two: For twelve.",
      "? two if fun==1: Only for fun.",
  });
}

TEST(ErrorMessagesTest, ReportsSyntaxAndMarkupErrorsInTexts) {
  ExpectMistakes({
      "ida:",
      "ida: Hello. # softly",
      "ida: It is <strong>late</strong>.",
      "ida: It is <i>late.",
      "ida: I have {fun} coins.",
      "ida: Take *that*!",
      "Hello there.",
      "ru Привет: это я.",
      "walk ida x=100\n  ru Она идёт.",
      "ida: Hello.\n  ja ida: こんにちは。",
      // These texts would disappear at once.
      "text: Hello.",
      "text: Hello.\nida: Hello.",
  });
  ExpectNoMistakes({"text: Hello.\npause 1", "ida: 2 * 3 * 4 {of them}."});
  EXPECT_THAT(CompileWith("ida if fun==1: Hello."), HasSubstr("only options can have a condition"));
}

TEST(ErrorMessagesTest, ReportsUnreachableStoryLines) {
  ExpectMistakes({
      "> Audio.PlaySFX name=sounds/chime.ogg startTime=0",
      "pause -1\nida: Sooner.",
      "touch ida -> two\ntouch ida -> one",
      "> UI.EpisodeEnd",
  });
  EXPECT_THAT(CompileWith("-> two\nida: Nobody hears this."), StartsWith("c.txt:6: error: unreachable line"));
  EXPECT_THAT(CompileWith("-> two\n== lost\nstage here\nida: Hello?"),
              StartsWith("c.txt:7: warning: unreachable part"));
}

TEST(ErrorMessagesTest, ReportsEndlessLoops) {
  EXPECT_THAT(
      CompileWith("== round\nstage here\n-> again\n== again\nstage here\nif fun>1 -> round else again"),
      StartsWith("c.txt:6: error: infinite loop"));
  EXPECT_THAT(CompileWith("? two: Two.\n? round: Round.\n== round\nstage here\nida: Once more!\n-> round"),
              StartsWith("c.txt:8: warning: the end of the chapter (> UI.ChapterEnd) can't be reached"));
  // A tap beside the object leads out of the loop.
  ExpectNoMistakes(
      {"touch ida -> round\n: Touch her, or go on.\n== past\nstage here\n-> two\n== round\n"
       "stage here\n: Touched.\n-> one"});
}

TEST(ErrorMessagesTest, ReportsErrorIfPopupFollowsDialogueInSameState) {
  ExpectMistakes({"popup Tide table | The sea returns."});
  EXPECT_THAT(CompileWith("== more\nstage here\nida: Hello.\npopup Tide table | The sea returns."),
              StartsWith("c.txt:8: error: a popup must come first in its part"));
}

TEST(ErrorMessagesTest, ReportsInvalidMiniGames) {
  ExpectMistakes({"taps 5 time=5 -> two else two"});
  const std::string popup = "== game\nstage here\npopup The bolt | Tap!\n";
  for (const std::string game : {"taps 0 time=5", "taps 12", "beats 0"})
    EXPECT_THAT(CompileWith(popup + game + " -> two else two"), StartsWith("c.txt:8: error: ")) << game;
  ExpectNoMistakes({popup + "taps 12 time=5 -> two else two", popup + "beats 9 -> two else two"});
}

TEST(ErrorMessagesTest, ReportsInvalidSceneNodes) {
  const std::string gull =
      "<TransformNode id='a'><DragonbonesNode id='b' layer='cast' path='characters/gull_ske.json'";
  EXPECT_EQ(CompileWith("", gull + "/><Legacy.DragonbonesTagsNode tags='wing:'/></TransformNode>"), "");
  for (const std::string& node : {
           // Unknown names
           "<ImageNode id='a' layer='cast' path='pictures/rokc.webp'/>"s,
           "<ImageNode id='a' layer='cats' path='pictures/rock.webp'/>"s,
           gull + " animation='idel'/></TransformNode>",
           gull + "/><Legacy.DragonbonesTagsNode tags='wing:open'/></TransformNode>",
           gull + " atlasPaths='characters/gull_tex.json'/></TransformNode>",
           gull + "/><DragonbonesAnchorNode id='c' dragonbonesID='b' bone='haed'/></TransformNode>",
           gull + "><Interaction bone='haed'/></DragonbonesNode></TransformNode>",
           // References to nodes that the object lacks, or that have the wrong type
           gull + "/><DragonbonesSkinNode id='c' dragonbonesID='d' path='characters/cap_ske.json'/>"
                  "</TransformNode>",
           gull + "/><AnimationNode id='c' targetID='b' animation='idle'/></TransformNode>",
           gull + "/><Legacy.BreathNode id='c' target='d' heightmap='pictures/sway.webp'/></TransformNode>",
           gull + "/><Legacy.CameraAlphaNode id='c' targets='a,d'/></TransformNode>",
           // Nodes that would be invisible
           "<ImageNode id='a' path='pictures/rock.webp'/>"s,
           "<ImageNode id='a' layer='cast' path='pictures/rock.webp'/>"s,
           "<VariantsNode id='a' name='coat'><TransformNode id='b'/></VariantsNode>"s,
           // Other invalid values
           "<ImageNode id='a' layer='cast' path='sounds/chime.ogg'/>"s,
           "<ImageNode id='a' layer='cast' path='../demo/pictures/rock.webp'/>"s,
           "<ImageNode id='a' layer='cast' w='9' h='9' r='255'/>"s,
           "<layer name='front' influence='0,5'/>"s,
           "<TransformNode id='ida'/>"s,
       }) {
    EXPECT_THAT(CompileWith("", node), StartsWith("scene.xml:4: error: ")) << node;
  }
}

TEST(ErrorMessagesTest, ReportsTooDeeplyNestedNodes) {
  std::string nodes;
  for (int i = 0; i < 30'000; ++i) nodes += "<TransformNode>";
  for (int i = 0; i < 30'000; ++i) nodes += "</TransformNode>";
  EXPECT_THAT(CompileWith("", nodes), HasSubstr("error: too many nested elements"));
}

TEST(ErrorMessagesTest, ReportsMissingSceneElement) {
  ChapterFixture fixture;
  try {
    fixture.Compile("== one\n", "<layers/>");
    FAIL() << "the scene was accepted";
  } catch (const Compile::StoryError& error) {
    EXPECT_THAT(error.what(), HasSubstr("scene.xml:1: error: the file must begin with <scene width="));
  }
}

TEST(ErrorMessagesTest, ReportsAllErrorsAtOnce) {
  EXPECT_THAT(
      CompileWith("ida clam: Yes.\nida: No.\npause x\n== more\nstage here\nira: Perhaps."),
      AllOf(StartsWith("c.txt:5: error: "), HasSubstr("c.txt:7: error: "), HasSubstr("c.txt:10: error: ")));
}

TEST(ErrorMessagesTest, AcceptsUnicodeSpacesAndDecomposedLettersInStories) {
  ExpectNoMistakes({
      "cast\tida\tglad",
      "cast\u00A0ida\u202Fglad",
      "\u200Bida\u00A0glad: Hello.",
      "> Scene2D.SetObjectVars objectID=ida variables=face:glad\u00A0after",
      "-> zw\u00F6lf\n== zwo\u0308lf\nstage here\n: Hello.",
  });
}

TEST(AssetsTest, FindsFilesRegardlessOfUnicodeNormalization) {
  RecordTypes types;
  const TemporaryFolder folder;
  fs::create_directory(folder.path / "sounds");
  const Compile::Assets assets(types, folder.path);
  // macOS decomposes letters, and puts a narrow no-break space into the names of recordings.
  const std::string composed = "sounds/t\u00FCr.ogg", decomposed = "sounds/tu\u0308r.ogg",
                    withNarrowSpace = "sounds/At 10.11\u202FPM.ogg", withSpace = "sounds/At 10.11 PM.ogg";
  for (const std::string& storedName : {decomposed, withNarrowSpace})
    fs::copy_file(SOURCES "/sounds/chime.ogg", folder.path / storedName);
  for (const std::string& name : {composed, decomposed, withNarrowSpace, withSpace})
    EXPECT_NO_THROW(assets.GetFiles(name, Compile::FileKind::Sound)) << name;
}

}  // namespace
}  // namespace Plotvane
