// Reads the sample story along every way that its choices, games and touches allow, without picture and
// sound.

#include <algorithm>
#include <deque>
#include <fstream>
#include <set>

#include <gmock/gmock.h>

#include "BlankScreen.h"
#include "ChapterWriter.h"
#include "Layout.h"
#include "StoryFolder.h"
#include "TemporaryFolder.h"
#include "app/StoryPlayer.h"
#include "base/Utf.h"
#include "nodes/SceneNodes.h"
#include "platform/files/LocalFileStore.h"
#include "platform/text/DefaultFont.h"
#include "platform/text/JapaneseTextWrap.h"
#include "platform/text/RichText.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/Commands.h"
#include "story/DramaLoader.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using Names = std::set<std::string>;
using Variables = Engine::Variables;

/// The texts of which the story was made. Whoever wrote them is told of mistakes by their places.
class Sources {
 public:
  Sources() {
    for (const auto& entry : fs::directory_iterator(SOURCES "/story")) {
      if (entry.path().extension() == ".txt") scripts.push_back(Compile::Script::Read(entry.path()));
    }
  }

  bool IsTranslated(const std::string& language) const {
    return FindLine([&](const Compile::Line& line) { return line.translations.contains(language); }).second >
           0;
  }
  void TellOfText(const std::string& text, const std::string& what) const {
    const auto [file, line] = FindLine([&](const Compile::Line& line) {
      const auto has = [&](const auto& translation) {
        return translation.second.find(text) != std::string::npos;
      };
      return line.text.find(text) != std::string::npos || std::ranges::any_of(line.translations, has);
    });
    ADD_FAILURE_AT(file.c_str(), line) << what << ": " << text;
  }
  /// Of a chapter, by the id of its state: "1-1.shore".
  void TellOfPart(const std::string& state, const std::string& what) const {
    const std::string chapter = state.substr(0, state.find('.')), name = state.substr(state.find('.') + 1);
    for (const Compile::Script& script : scripts) {
      const Compile::Section* part = script.file.stem() == chapter ? script.Find(name) : nullptr;
      if (part) ADD_FAILURE_AT(script.file.c_str(), part->lines.front().number) << what;
    }
  }
  static void TellOfFile(const std::string& name, const std::string& what) {
    ADD_FAILURE_AT((std::string(SOURCES "/") + name).c_str(), 1) << what;
  }

 private:
  std::pair<std::string, int> FindLine(const std::function<bool(const Compile::Line&)>& fits) const {
    for (const Compile::Script& script : scripts) {
      for (const Compile::Section& section : script.sections) {
        const auto line = std::ranges::find_if(section.lines, fits);
        if (line != section.lines.end()) return {script.file.string(), line->number};
      }
    }
    return {SOURCES "/story", 0};
  }

  std::vector<Compile::Script> scripts;
};

/// Knows where the story can go on when it expects something of the reader. Takes no part in it otherwise.
struct Crossroads : Engine::Module {
  explicit Crossroads(Engine& engine) : engine(engine) {}

  Engine& engine;
  Names ways;
  /// Parts of the chapter that were played.
  Names reached;
  /// What was put into the scene.
  Names placed;

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) override {
    using namespace Commands;
    const auto offer = [&](const std::string& condition, std::vector<Engine::Target> targets) {
      timeline.AddEvent(command->id, command->startTime, [this, &timeline, condition, targets](float) {
        if (timeline.IsPassing() || (!condition.empty() && !engine.CheckCondition(condition))) return;
        for (const auto& target : targets) ways.insert(target.value_or("nowhere"));
      });
      return true;
    };
    if (auto* add = dynamic_cast<Scene2D::AddObject*>(command.get())) placed.insert(add->descriptionID);
    if (auto* choice = dynamic_cast<UI::Choice*>(command.get()))
      return offer(choice->condition, {choice->nextID});
    if (auto* asked = dynamic_cast<UI::PopupYesNo*>(command.get()))
      return offer("", {asked->nextYesID, asked->nextNoID});
    if (auto* touched = dynamic_cast<Scene2D::SetObjectClickable*>(command.get()))
      return offer("", {touched->nextID});
    if (auto* game = dynamic_cast<QTE::Count*>(command.get())) return offer("", {game->nextID, game->failID});
    if (auto* game = dynamic_cast<QTE::Rythm*>(command.get())) return offer("", {game->nextID, game->failID});
    return false;
  }
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override {
    reached.insert(engine.StateID());
  }
};

/// A reader with all the time in the world.
class Explorer : public BlankScreen, public Content::IListener {
 public:
  explicit Explorer(const std::string& language)
      : files(fs::path(STORY) / language), store(folder.path), player({files, types, store}, scheduler) {
    RegisterStoryRecords(types);
    RegisterNodeDescriptions(types);
    drama = StoryFolder::Read(fs::path(STORY) / language, types).value().drama;
    player.engine.RegisterModule(crossroads, false, -200);
    player.content->SetUiHost(this);
    player.content->SetListener(this);
    player.onSceneLayout = [this](const Drama::Scene2DData& layout) {
      for (const auto& description : layout.descriptions) described.insert(description->id);
      return nullptr;
    };
  }

  void ReadAll() {
    for (const auto& episode : drama.episodes) {
      // Each season has a save of its own.
      std::set<Variables> brought{{}};
      for (const auto& chapter : episode.chapters) {
        SCOPED_TRACE(chapter.id);
        EXPECT_THAT(std::exchange(nextChapters, {}), testing::Each(chapter.id));
        endings.clear();
        ReadChapter(episode.id, chapter, brought);
        ASSERT_FALSE(endings.empty());
        brought = endings;
      }
    }
    EXPECT_THAT(nextChapters, testing::IsEmpty());
  }

  const Drama::DramaData& GetDrama() const { return drama; }
  /// Ids of the layout's descriptions, and of those that came into the scene.
  const Names& Described() const { return described; }
  const Names& Placed() const { return crossroads->placed; }
  /// All that the reader saw.
  const Names& Texts() const { return texts; }

 private:
  struct Place {
    std::string state;
    /// Those of now, and those with which the chapter began.
    Variables variables, begun;
    auto operator<=>(const Place&) const = default;
  };

  void ReadChapter(const std::string& episode, const Drama::DramaData::Chapter& chapter,
                   const std::set<Variables>& starts) {
    scheduler.Start(Begin({.episodeId = episode, .chapterId = chapter.id}));
    std::optional<Chapter> source;
    files.LendData(chapter.path,
                   [&](std::optional<ByteView> file) { source = DramaLoader(types).LoadChapter(file); });
    ASSERT_TRUE(source);

    crossroads->reached.clear();
    std::deque<Place> open;
    for (const Variables& variables : starts)
      open.push_back({source->states.front().id, variables, variables});
    std::set<Place> known(open.begin(), open.end());
    for (; !open.empty(); open.pop_front()) {
      for (const std::string& way : ReadOn(open.front())) {
        Place next{way, player.engine.GetVariables(), open.front().begun};
        if (known.insert(next).second) open.push_back(next);
      }
      if (testing::Test::HasFailure()) return;
    }
    for (const auto& state : source->states) {
      if (!crossroads->reached.contains(state.id)) sources.TellOfPart(state.id, "Nobody comes to this part");
    }
  }

  Task<> Begin(SaveData save) {
    const Result<> played = co_await player.Play(drama, save);
    EXPECT_TRUE(played) << played.error().message;
  }

  /// Taps on until the story asks something or ends.
  Names ReadOn(const Place& place) {
    Engine& engine = player.engine;
    crossroads->ways.clear();
    ended = false;
    begun = place.begun;
    closePopup = {};
    engine.GetVariables() = place.variables;
    engine.Load(place.state);
    for (int frame = 0; frame < 200; ++frame) {
      engine.StepFrame({.seconds = 60});
      if (ended || !crossroads->ways.empty()) return std::exchange(crossroads->ways, {});
      if (auto close = std::exchange(closePopup, {})) {
        close();
      } else {
        engine.QueueTap();
      }
    }
    sources.TellOfPart(engine.StateID(),
                       "The story doesn't go on from here, for who comes from " + place.state);
    return {};
  }

  void End(const Variables& kept) {
    ended = true;
    endings.insert(kept);
  }

  void SetText(const std::string& speaker, const std::string& text) override {
    texts.insert({speaker, text});
  }
  void AddQuestion(const std::string& text, const std::string&, Action) override { texts.insert(text); }
  void ShowMessage(const std::string& title, const std::string& text, Action onClose) override {
    texts.insert({title, text});
    closePopup = std::move(onClose);
  }
  void ShowYesNoModal(const std::string& title, const std::string& text, Action, Action) override {
    texts.insert({title, text});
  }

  bool OnChoice(const std::string&, const std::string&, const std::string&) override { return false; }
  void OnChapterEnd(const std::string&) override { End(player.engine.GetVariables()); }
  void OnJumpToChapter(const std::string&, const std::string& next) override {
    nextChapters.insert(next);
    End(begun);
  }

  const Sources sources;
  RecordTypes types;
  FileSystemResourceProvider files;
  TemporaryFolder folder;
  LocalFileStore store;
  Scheduler scheduler;
  StoryPlayer player;
  const std::shared_ptr<Crossroads> crossroads = std::make_shared<Crossroads>(player.engine);

  Drama::DramaData drama;
  Names described;
  Names texts;
  /// Chapters to which the present one leads by itself.
  Names nextChapters;
  std::set<Variables> endings;
  Variables begun;
  bool ended = false;
  Action closePopup;
};

Names FilesBelow(const fs::path& folder, std::initializer_list<const char*> parts) {
  Names names;
  for (const char* part : parts) {
    for (const auto& entry : fs::recursive_directory_iterator(folder / part)) {
      if (entry.is_regular_file()) names.insert(fs::relative(entry.path(), folder).generic_string());
    }
  }
  return names;
}

class SampleStoryTest : public testing::TestWithParam<const char*> {};

TEST_P(SampleStoryTest, EveryWayLeadsToTheEndAndNothingIsMissingOrUnused) {
  const std::string language = GetParam();
  const Sources sources;
  Explorer explorer(language);
  explorer.ReadAll();
  for (const std::string& id : explorer.Described()) {
    if (!explorer.Placed().contains(id))
      Sources::TellOfFile("story/scene.xml", "No chapter shows \"" + id + "\"");
  }

  Names named;
  for (const auto& episode : explorer.GetDrama().episodes) {
    named.insert(episode.thumbnail);
    for (const auto& chapter : episode.chapters) named.insert(chapter.assets.begin(), chapter.assets.end());
  }
  std::erase_if(named, [](const std::string& name) { return name.ends_with(".dat"); });
  const std::initializer_list<const char*> folders{"pictures", "characters", "effects", "sounds", "videos"};
  EXPECT_EQ(FilesBelow(fs::path(STORY) / language, folders), named);
  for (const std::string& file : FilesBelow(SOURCES, folders)) {
    if (!named.contains(file)) Sources::TellOfFile(file, "The story doesn't use this file");
  }

  if (language == "en" || !sources.IsTranslated(language)) return;
  for (const std::string& text : explorer.Texts()) {
    const bool hasLatin = std::ranges::any_of(text, [](unsigned char c) { return std::isalpha(c) != 0; });
    if (hasLatin) sources.TellOfText(text, "This isn't translated into \"" + language + "\"");
    if (language != "ja") continue;
    const std::string lines = JapaneseTextWrap::Wrap(text, 18);
    if (std::ranges::count(lines, '\n') > 3) sources.TellOfText(text, "This is too long for the text box");
  }
}

/// What the build says about a chapter with that line in it, or about a scene with that node.
std::string Complaint(const std::string& line, const std::string& node = "") {
  TemporaryFolder folder;
  const fs::path chapter = folder.path / "c.txt", scene = folder.path / "scene.xml";
  std::ofstream(chapter) << "== one\nstage here\ncast ida\nida: Hello.\n"
                         << line << "\n== two\nstage here\n> UI.ChapterEnd\n";
  std::ofstream(scene) << "<scene width='720' height='1280'>\n<layer name='cast'/>\n"
                          "<TransformNode id='ida'><VariantsNode id='look' name='face'>"
                          "<TransformNode for='calm' id='calm'/><TransformNode for='glad' "
                          "id='glad'/></VariantsNode></TransformNode>\n"
                       << node << "</scene>";
  RecordTypes types;
  RegisterStoryRecords(types);
  RegisterNodeDescriptions(types);
  std::string error;
  const auto font = LoadDefaultFont(error);
  try {
    const Compile::Assets assets(types, SOURCES);
    const Compile::SceneNames names(Compile::ReadLayout(scene, types, assets), types, assets);
    const Compile::Story story{.types = types,
                               .assets = assets,
                               .names = names,
                               .stages = {"", {{"here", {{"pause 1"}}}}},
                               .speakers = {{"ida", {"Ida"}}},
                               .remembered = {"player", "fun", "look"},
                               .font = font};
    const Compile::Script script = Compile::Script::Read(chapter);
    Compile::ChapterWriter writer(story, script, "ja");
    writer.Write();
    if (!writer.reminders.empty()) return writer.reminders.front().substr(folder.path.string().size() + 1);
  } catch (const Compile::Mistake& mistake) {
    return std::string(mistake.what()).substr(folder.path.string().size() + 1);
  }
  return "";
}

TEST(WritersMistakeTest, StopsTheBuildWithItsPlace) {
  using testing::StartsWith;
  EXPECT_EQ(Complaint("ida calm: How are you?"), "");
  for (const char* line : {
           "ida clam: How are you?",
           "ira: How are you?",
           "-> three",
           "show rope x=1 y=2",
           "effect twinkel x=1 y=2",
           "> Audio.PlaySFX name=sounds/chimes.ogg",
           "> Audio.PlaySFX name=chime",
           "> Audio.PlaySFX",
           "> Scene2D.CameraColor layers=cats",
           "> Scene2D.MoveCameraID targetID=ida anchor=hand",
           "> Scene2D.MoveCameraIDS targetID=ida scale=1.5",
           "> Scene2D.MoveObjectXY objectID=idea x=1",
           "> Scene2D.AnimateObject objectID=ida animation=wave",
           "pause 1,5",
           "do item=rope",
           "if rope==1 -> two else two",
           // The player takes these for true, or for never.
           "if look=\"glad\" -> two else two",
           "if look==\"glad -> two else two",
           "if (look==\"glad\" || fun>1) && fun<3 -> two else two",
           "if -> two else two",
           "? two if fun==: Two.",
           "? two if (fun==1: Two.",
           "? two if: Two.",
           "? two fun==1: Two.",
           "do fun 1",
           "do fun=",
           "do fun==1",
           "do fun=1.5",
           "ida: I am <variable plaier/>.",
           "> UI.JumpToChapter chapterId=9-9",
           "?12 two: For twelve.\n?15 two: For fifteen.\n? two: For nothing.",
           "?0 two: For nothing.",
           "?1.5 two: For a little.\n? two: For nothing.",
           // Whoever has no rubies would stay here, as would all for whom the condition doesn't hold.
           "?12 two: For twelve.",
           "? two if fun==1: Only for fun.",
           "? : Nowhere.",
           "->",
           "yesno Shall we? | Yes or no?",
           "ida:",
           "ida: It is <strong>late</strong>.",
           "ida: It is <i>late.",
           "ru Привет: это я.",
           "Hello there.",
           // The player would leave these out, or stand still.
           "> Audio.PlaySFX name=sounds/chime.ogg startTime=0",
           "pause -1\nida: Sooner.",
           "taps 5 time=5 -> two else two",
           "> UI.EpisodeEnd",
           // Auto mode would end long before it.
           "popup Tide table | The sea returns.",
           "ida: 魚があなたを見る。人にものを頼むのは、生まれて初めてらしい。",
       }) {
    EXPECT_THAT(Complaint(line), testing::AnyOf(StartsWith("c.txt:5: "), StartsWith("c.txt:6: "))) << line;
  }
  EXPECT_THAT(Complaint("-> two\nida: Nobody hears this."), StartsWith("c.txt:6: "));
  EXPECT_THAT(Complaint("== round\nstage here\n-> again\n== again\nstage here\nif fun>1 -> round else again"),
              StartsWith("c.txt:6: "));
  for (const char* line :
       {"if fun=1 && look!=\"glad\" || fun+1>=-2 -> two else two",
        "if (fun==1 || fun>3) && fun -> two else two", "do fun=fun*(2+fun)", "do fun--",
        "do look=\"so \" .. look", "cast\tida\tglad", "? two if fun: Two.\n? two: Two, too."}) {
    EXPECT_EQ(Complaint(line), "") << line;
  }
  const std::string gull =
      "<TransformNode id='a'><DragonbonesNode id='b' layer='cast' path='characters/gull_ske.json'";
  EXPECT_EQ(Complaint("", gull + "/><Legacy.DragonbonesTagsNode tags='wing:'/></TransformNode>"), "");
  for (const std::string& node : {
           "<ImageNode id='a' layer='cast' path='pictures/rokc.webp'/>"s,
           "<ImageNode id='a' layer='cats' path='pictures/rock.webp'/>"s,
           "<ImageNode id='a' path='pictures/rock.webp'/>"s,
           gull + " animation='idel'/></TransformNode>",
           gull + "/><Legacy.DragonbonesTagsNode tags='wing:open'/></TransformNode>",
           gull + "/><DragonbonesAnchorNode id='c' dragonbonesID='b' bone='haed'/></TransformNode>",
           "<VariantsNode id='a' name='coat'><TransformNode id='b'/></VariantsNode>"s,
           "<TransformNode id='ida'/>"s,
           "<ImageNode id='a' layer='cast' path='../demo/pictures/rock.webp'/>"s,
       }) {
    EXPECT_THAT(Complaint("", node), StartsWith("scene.xml:4: ")) << node;
  }
}

INSTANTIATE_TEST_SUITE_P(Languages, SampleStoryTest, testing::Values("en", "ru", "ja"),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace Plotvane
