// Reads the sample story along every way that its choices, games and touches allow, without picture and
// sound.

#include <algorithm>
#include <deque>
#include <set>

#include <gmock/gmock.h>

#include "NullUiHost.h"
#include "TemporaryFolder.h"
#include "app/StoryPlayer.h"
#include "base/Utf.h"
#include "compile/Letters.h"
#include "compile/Story.h"
#include "nodes/SceneNodes.h"
#include "platform/files/LocalFileStore.h"
#include "platform/text/JapaneseTextWrap.h"
#include "platform/text/RichText.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/Commands.h"
#include "story/DramaLoader.h"
#include "story/StoryRecords.h"
#include "storyrun/StoryFolder.h"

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
        if (timeline.IsFastForwarding() || (!condition.empty() && !engine.CheckCondition(condition))) return;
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
class Explorer : public NullUiHost, public Content::IListener {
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
      const std::size_t first = chapters.size();
      for (const auto& chapter : episode.chapters) {
        std::optional<Chapter> source;
        files.LoadDataView(chapter.path, [&](std::optional<ByteView> file) {
          source = DramaLoader(types).LoadChapter(file);
        });
        ASSERT_TRUE(source) << chapter.path;
        chapters.push_back({.episode = episode.id, .source = *source});
      }
      // Each season has a save of its own.
      Come(chapters[first], Variables());
    }
    // One may lead back to another that was read before.
    const auto isOpen = [](const Reading& chapter) { return !chapter.open.empty(); };
    for (auto next = chapters.begin(); next != chapters.end();
         next = std::ranges::find_if(chapters, isOpen)) {
      ReadChapter(*next);
      if (testing::Test::HasFailure()) return;
    }
    for (const Reading& chapter : chapters) {
      if (!hasReadAll) break;
      EXPECT_TRUE(chapter.hasEnd) << chapter.source.id << " never ends";
      for (const auto& state : chapter.source.states) {
        if (!chapter.read.contains(state.id)) sources.TellOfPart(state.id, "Nobody comes to this part");
      }
    }
  }

  const Drama::DramaData& GetDrama() const { return drama; }
  /// False for a story with too many ways: nothing can be said of what nobody came to.
  bool HasReadAll() const { return hasReadAll; }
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

  /// What is known of a chapter.
  struct Reading {
    std::string episode;
    Chapter source;
    /// Where readers stand whom nobody has followed yet.
    std::deque<Place> open;
    std::map<std::string, std::set<Place>> known;
    Names read;
    bool hasEnd = false;
  };

  void Come(Reading& chapter, const Place& place) {
    // Whoever counts the rounds of a circle always comes with something new.
    constexpr std::size_t enough = 1000;
    std::set<Place>& known = chapter.known[place.state];
    if (known.size() == enough)
      hasReadAll = false;
    else if (known.insert(place).second)
      chapter.open.push_back(place);
  }
  void Come(Reading& chapter, const Variables& variables) {
    Come(chapter, {chapter.source.states.front().id, variables, variables});
  }

  void ReadChapter(Reading& chapter) {
    SCOPED_TRACE(chapter.source.id);
    present = &chapter;
    scheduler.Start(Begin({.episodeId = chapter.episode, .chapterId = chapter.source.id}));
    crossroads->reached.clear();
    for (; !chapter.open.empty() && !testing::Test::HasFailure(); chapter.open.pop_front()) {
      const Place place = chapter.open.front();
      for (const std::string& way : ReadOn(place))
        Come(chapter, {way, player.engine.GetVariables(), place.begun});
    }
    chapter.read.merge(crossroads->reached);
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
    for (int frame = 0; frame < 10'000; ++frame) {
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
  void OnChapterEnd(const std::string&) override {
    ended = present->hasEnd = true;
    Reading* const next = present + 1;
    if (next != chapters.data() + chapters.size() && next->episode == present->episode)
      Come(*next, player.engine.GetVariables());
  }
  void OnJumpToChapter(const std::string&, const std::string& next) override {
    ended = present->hasEnd = true;
    Come(*std::ranges::find(chapters, next, [](auto& chapter) { return chapter.source.id; }), begun);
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
  std::vector<Reading> chapters;
  Reading* present = nullptr;
  bool hasReadAll = true;
  Variables begun;
  bool ended = false;
  Action closePopup;
};

Names FilesBelow(const fs::path& folder, std::initializer_list<const char*> parts) {
  Names names;
  for (const char* part : parts) {
    if (!fs::exists(folder / part)) continue;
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
    if (explorer.HasReadAll() && !explorer.Placed().contains(id))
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
    if (!named.contains(Compile::Plain(file))) Sources::TellOfFile(file, "The story doesn't use this file");
  }

  if (language == "en" || !sources.IsTranslated(language)) return;
  const auto hasLatin = [](const std::string& text) {
    return std::ranges::any_of(text, [](unsigned char c) { return std::isalpha(c) != 0; });
  };
  // A translation that has only begun is counted by the build.
  const auto missing = static_cast<std::size_t>(std::ranges::count_if(explorer.Texts(), hasLatin));
  const bool isNearlyWhole = missing < explorer.Texts().size() / 10;
  for (const std::string& text : explorer.Texts()) {
    if (isNearlyWhole && hasLatin(text))
      sources.TellOfText(text, "This isn't translated into \"" + language + "\"");
    if (language != "ja" || !JapaneseTextWrap::IsJapaneseText(text)) continue;
    const std::string lines = JapaneseTextWrap::Wrap(text, 18);
    if (std::ranges::count(lines, '\n') > 3) sources.TellOfText(text, "This is too long for the text box");
  }
}

INSTANTIATE_TEST_SUITE_P(Languages, SampleStoryTest, testing::Values("en", "ru", "ja"),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace Plotvane
