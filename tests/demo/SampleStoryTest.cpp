// Plays the sample story along every path that its choices, mini-games and clickable objects allow, without
// graphics and sound.

#include <algorithm>
#include <deque>
#include <iostream>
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
#include "resources/FileSystemResourceProvider.h"
#include "story/Commands.h"
#include "story/DramaLoader.h"
#include "story/StoryRecords.h"
#include "storyrun/StoryFolder.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;
using Variables = Engine::Variables;

/// The writer's texts, from which the story was compiled. Reports test failures at the line that the writer
/// has to change.
class Sources {
 public:
  Sources() {
    for (const auto& entry : fs::directory_iterator(SOURCES "/story")) {
      if (entry.path().extension() == ".txt") scripts.push_back(Compile::Script::Read(entry.path()));
    }
  }

  bool IsTranslated(const std::string& language) const {
    return FindLine([&](const Compile::Line& line) { return line.translations.contains(language); })
        .has_value();
  }
  /// Reports a failure at the first line that contains the text, in any language.
  void ReportText(const std::string& text, const std::string& message) const {
    const auto location = FindLine([&](const Compile::Line& line) {
      const auto isInTranslation = [&](const auto& translation) {
        return translation.second.find(text) != std::string::npos;
      };
      return line.text.find(text) != std::string::npos ||
             std::ranges::any_of(line.translations, isInTranslation);
    });
    const auto [file, number] = location.value_or(Location{SOURCES "/story", 0});
    ADD_FAILURE_AT(file.c_str(), number) << message << ": " << text;
  }
  /// Reports a failure at the start of a state. The id has the name of the chapter's file, as in "1-1.shore".
  void ReportState(const std::string& id, const std::string& message) const {
    const std::size_t dot = id.find('.');
    const std::string chapter = id.substr(0, dot), name = id.substr(dot + 1);
    for (const Compile::Script& script : scripts) {
      const Compile::Section* const section = script.file.stem() == chapter ? script.Find(name) : nullptr;
      if (section) ADD_FAILURE_AT(script.file.c_str(), section->lines.front().number) << message;
    }
  }
  /// Prints a warning for something unused. It isn't a failure, because writers may begin their own story
  /// with the files of this one.
  static void WarnAboutFile(const std::string& name, const std::string& message) {
    std::cout << SOURCES "/" << name << ":1: warning: " << message << '\n';
  }

 private:
  struct Location {
    std::string file;
    int line = 0;
  };

  std::optional<Location> FindLine(const std::function<bool(const Compile::Line&)>& isMatch) const {
    for (const Compile::Script& script : scripts) {
      for (const Compile::Section& section : script.sections) {
        const auto line = std::ranges::find_if(section.lines, isMatch);
        if (line != section.lines.end()) return Location{script.file.string(), line->number};
      }
    }
    return {};
  }

  std::vector<Compile::Script> scripts;
};

/// Records to which states the story can continue when it waits for a choice, a mini-game or a tap on an
/// object.
struct BranchRecorder : Engine::Module {
  explicit BranchRecorder(Engine& engine) : engine(engine) {}

  Engine& engine;
  /// States to which the player can go from here.
  Names branches;
  Names startedStates;
  /// Ids of the descriptions of which objects were added to the scene.
  Names addedObjects;

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) override {
    using namespace Commands;
    if (const auto* add = dynamic_cast<Scene2D::AddObject*>(command.get()))
      addedObjects.insert(add->descriptionID);
    if (const auto* choice = dynamic_cast<UI::Choice*>(command.get()))
      return AddBranches(timeline, *command, {choice->nextID}, choice->condition);
    if (const auto* question = dynamic_cast<UI::PopupYesNo*>(command.get()))
      return AddBranches(timeline, *command, {question->nextYesID, question->nextNoID});
    if (const auto* object = dynamic_cast<Scene2D::SetObjectClickable*>(command.get()))
      return AddBranches(timeline, *command, {object->nextID});
    if (const auto* game = dynamic_cast<QTE::Count*>(command.get()))
      return AddBranches(timeline, *command, {game->nextID, game->failID});
    if (const auto* game = dynamic_cast<QTE::Rythm*>(command.get()))
      return AddBranches(timeline, *command, {game->nextID, game->failID});
    return false;
  }
  void OnStateStart(CommandTimeline&, const CommandList&, IResources&) override {
    startedStates.insert(engine.CurrentStateID());
  }

 private:
  /// Adds an event that records the targets when the command is due.
  bool AddBranches(CommandTimeline& timeline, const Command& command,
                   const std::vector<Engine::JumpTarget>& targets, const std::string& condition = "") {
    timeline.AddEvent(command.id, command.startTime, [this, &timeline, condition, targets](float) {
      const bool isOffered = condition.empty() || engine.CheckCondition(condition);
      if (timeline.IsFastForwarding() || !isOffered) return;
      for (const Engine::JumpTarget& target : targets) branches.insert(target.value_or("nowhere"));
    });
    return true;
  }
};

/// Explores all paths through the story. A path is continued only if no earlier one has reached the same
/// state with the same variables.
class StoryExplorer : public NullUiHost, public Content::IListener {
 public:
  explicit StoryExplorer(const std::string& language)
      : files(fs::path(STORY) / language), store(folder.path), player({files, types, store}, scheduler) {
    RegisterStoryRecordTypes(types);
    RegisterNodeDescriptions(types);
    drama = StoryFolder::Read(fs::path(STORY) / language, types).value().drama;
    player.engine.RegisterModule(recorder, false, -200);
    player.content->SetUiHost(this);
    player.content->SetListener(this);
    player.replaceScene = [this](const Drama::Scene2DData& layout) {
      for (const auto& description : layout.descriptions) describedObjects.insert(description->id);
      return nullptr;
    };
  }

  void ExploreAll() {
    for (const auto& episode : drama.episodes) {
      const std::size_t firstChapter = chapters.size();
      for (const auto& chapter : episode.chapters) {
        std::optional<Chapter> data;
        files.LoadDataAsByteView(
            chapter.path, [&](std::optional<ByteView> file) { data = DramaLoader(types).LoadChapter(file); });
        ASSERT_TRUE(data) << chapter.path;
        chapters.push_back({.episode = episode.id, .data = *data});
      }
      // Each episode starts without variables.
      AddChapterStart(chapters[firstChapter], Variables());
    }
    // A chapter can lead back to an earlier one, so continue until no chapter has an unexplored path.
    const auto hasUnexploredPaths = [](const ChapterPaths& chapter) { return !chapter.unexplored.empty(); };
    auto next = chapters.begin();
    while (next != chapters.end()) {
      ExploreChapter(*next);
      if (testing::Test::HasFailure()) return;
      next = std::ranges::find_if(chapters, hasUnexploredPaths);
    }
    if (isComplete) CheckThatAllStatesWereReached();
  }

  const Drama::DramaData& GetDrama() const { return drama; }
  /// False if the story has too many paths to explore all of them. States, texts and objects that weren't
  /// found may then still be used.
  bool IsComplete() const { return isComplete; }
  /// Ids of all descriptions in the scene's layout.
  const Names& DescribedObjects() const { return describedObjects; }
  /// Ids of the descriptions that the story has used.
  const Names& AddedObjects() const { return recorder->addedObjects; }
  /// All texts that were shown.
  const Names& Texts() const { return texts; }

 private:
  /// Start of an unexplored path.
  struct PathStart {
    std::string state;
    Variables variables;
    /// Variables at the start of the chapter. A jump to another chapter restores them.
    Variables chapterVariables;
    auto operator<=>(const PathStart&) const = default;
  };

  struct ChapterPaths {
    std::string episode;
    Chapter data;
    std::deque<PathStart> unexplored;
    /// All paths so far, by the id of their state.
    std::map<std::string, std::set<PathStart>> known;
    Names startedStates;
    bool hasEnd = false;
  };

  void AddPath(ChapterPaths& chapter, const PathStart& start) {
    // A story that counts its repetitions has new variables each time, and would never be complete.
    constexpr std::size_t maxPathsPerState = 1000;
    std::set<PathStart>& known = chapter.known[start.state];
    if (known.size() == maxPathsPerState) {
      isComplete = false;
      return;
    }
    const bool isNew = known.insert(start).second;
    if (isNew) chapter.unexplored.push_back(start);
  }
  void AddChapterStart(ChapterPaths& chapter, const Variables& variables) {
    AddPath(chapter, {chapter.data.states.front().id, variables, variables});
  }

  void ExploreChapter(ChapterPaths& chapter) {
    SCOPED_TRACE(chapter.data.id);
    currentChapter = &chapter;
    scheduler.Start(StartChapter({.episodeId = chapter.episode, .chapterId = chapter.data.id}));
    recorder->startedStates.clear();
    while (!chapter.unexplored.empty() && !testing::Test::HasFailure()) {
      const PathStart start = chapter.unexplored.front();
      for (const std::string& state : PlayUntilBranch(start))
        AddPath(chapter, {state, player.engine.GetVariables(), start.chapterVariables});
      chapter.unexplored.pop_front();
    }
    chapter.startedStates.merge(recorder->startedStates);
  }

  Task<> StartChapter(SaveData save) {
    const Result<> result = co_await player.Play(drama, save);
    EXPECT_TRUE(result) << result.error().message;
  }

  /// Taps until the story waits for a decision, and returns the states that can follow. Returns nothing if
  /// the chapter ends.
  Names PlayUntilBranch(const PathStart& start) {
    constexpr int maxFrames = 10'000;
    Engine& engine = player.engine;
    recorder->branches.clear();
    hasChapterEnded = false;
    chapterVariables = start.chapterVariables;
    closeMessage = {};
    engine.GetVariables() = start.variables;
    engine.Load(start.state);
    for (int frame = 0; frame < maxFrames; ++frame) {
      engine.StepFrame({.seconds = 60});
      if (hasChapterEnded || !recorder->branches.empty()) return std::exchange(recorder->branches, {});
      if (closeMessage) {
        std::exchange(closeMessage, {})();
      } else {
        engine.QueueTap();
      }
    }
    sources.ReportState(engine.CurrentStateID(),
                        "The story is stuck here if the player comes from " + start.state);
    return {};
  }

  void CheckThatAllStatesWereReached() const {
    for (const ChapterPaths& chapter : chapters) {
      EXPECT_TRUE(chapter.hasEnd) << "chapter " << chapter.data.id << " never ends";
      for (const auto& state : chapter.data.states) {
        if (!chapter.startedStates.contains(state.id))
          sources.ReportState(state.id, "No path leads to this part");
      }
    }
  }

  // Functions that the story calls to show something.

  void SetText(const std::string& speaker, const std::string& text) override {
    texts.insert({speaker, text});
  }
  void AddQuestion(const std::string& text, const std::string& /*purchaseID*/, Action) override {
    texts.insert(text);
  }
  void ShowMessage(const std::string& title, const std::string& text, Action onClose) override {
    texts.insert({title, text});
    closeMessage = std::move(onClose);
  }
  void ShowYesNoModal(const std::string& title, const std::string& text, Action, Action) override {
    texts.insert({title, text});
  }

  // Notifications about choices and the end of the chapter.

  bool OnChoice(const std::string&, const std::string&, const std::string&) override { return false; }
  void OnChapterEnd(const std::string&) override {
    hasChapterEnded = currentChapter->hasEnd = true;
    ChapterPaths* const next = currentChapter + 1;
    const bool isLastChapter = next == chapters.data() + chapters.size();
    if (!isLastChapter && next->episode == currentChapter->episode)
      AddChapterStart(*next, player.engine.GetVariables());
  }
  void OnJumpToChapter(const std::string&, const std::string& next) override {
    hasChapterEnded = currentChapter->hasEnd = true;
    const auto getId = [](const ChapterPaths& chapter) { return chapter.data.id; };
    AddChapterStart(*std::ranges::find(chapters, next, getId), chapterVariables);
  }

  const Sources sources;
  RecordTypes types;
  FileSystemResourceProvider files;
  TemporaryFolder folder;
  LocalFileStore store;
  Scheduler scheduler;
  StoryPlayer player;
  const std::shared_ptr<BranchRecorder> recorder = std::make_shared<BranchRecorder>(player.engine);

  Drama::DramaData drama;
  Names describedObjects;
  Names texts;
  std::vector<ChapterPaths> chapters;
  bool isComplete = true;

  // State of the path that is being played.

  ChapterPaths* currentChapter = nullptr;
  Variables chapterVariables;
  bool hasChapterEnded = false;
  /// Closes the message on the screen, if there is one.
  Action closeMessage;
};

/// Returns the files in some subfolders, relative to `folder`.
Names ListFiles(const fs::path& folder, std::initializer_list<const char*> subfolders) {
  Names names;
  for (const char* subfolder : subfolders) {
    if (!fs::exists(folder / subfolder)) continue;
    for (const auto& entry : fs::recursive_directory_iterator(folder / subfolder)) {
      if (entry.is_regular_file()) names.insert(fs::relative(entry.path(), folder).generic_string());
    }
  }
  return names;
}

/// Checks that the compiled story has all files that it needs. Prints which files it doesn't use.
void CheckFiles(const Drama::DramaData& drama, const std::string& language) {
  Names usedFiles;
  for (const auto& episode : drama.episodes) {
    usedFiles.insert(episode.thumbnail);
    for (const auto& chapter : episode.chapters)
      usedFiles.insert(chapter.assets.begin(), chapter.assets.end());
  }
  std::erase_if(usedFiles, [](const std::string& name) { return name.ends_with(".dat"); });
  const std::initializer_list<const char*> folders{"pictures", "characters", "effects", "sounds", "videos"};
  EXPECT_EQ(ListFiles(fs::path(STORY) / language, folders), usedFiles);
  for (const std::string& file : ListFiles(SOURCES, folders)) {
    if (!usedFiles.contains(Compile::Plain(file)))
      Sources::WarnAboutFile(file, "the story doesn't use this file");
  }
}

bool HasLatinLetter(const std::string& text) {
  return std::ranges::any_of(text, [](unsigned char c) { return std::isalpha(c) != 0; });
}

/// Reports texts with Latin letters: Russian and Japanese texts have none.
void CheckTranslation(const Names& texts, const std::string& language, const Sources& sources) {
  // A translation that has only begun is no mistake. The compiler reports how much is missing.
  const auto missing = static_cast<std::size_t>(std::ranges::count_if(texts, HasLatinLetter));
  const bool isNearlyComplete = missing < texts.size() / 10;
  if (!isNearlyComplete) return;
  for (const std::string& text : texts) {
    if (HasLatinLetter(text)) sources.ReportText(text, "This isn't translated into \"" + language + "\"");
  }
}

void CheckJapaneseLineBreaks(const Names& texts, const Sources& sources) {
  constexpr int charactersPerLine = 18, maxLineBreaks = 3;
  for (const std::string& text : texts) {
    if (!JapaneseTextWrap::IsJapaneseText(text)) continue;
    const std::string lines = JapaneseTextWrap::Wrap(text, charactersPerLine);
    if (std::ranges::count(lines, '\n') > maxLineBreaks)
      sources.ReportText(text, "This is too long for the text box");
  }
}

class SampleStoryTest : public testing::TestWithParam<const char*> {};

TEST_P(SampleStoryTest, ReachesTheEndOnEveryPath) {
  const std::string language = GetParam();
  const Sources sources;
  StoryExplorer explorer(language);
  explorer.ExploreAll();
  for (const std::string& id : explorer.DescribedObjects()) {
    if (explorer.IsComplete() && !explorer.AddedObjects().contains(id))
      Sources::WarnAboutFile("story/scene.xml", "no chapter shows \"" + id + "\"");
  }
  CheckFiles(explorer.GetDrama(), language);
  if (language == "en" || !sources.IsTranslated(language)) return;
  CheckTranslation(explorer.Texts(), language, sources);
  if (language == "ja") CheckJapaneseLineBreaks(explorer.Texts(), sources);
}

INSTANTIATE_TEST_SUITE_P(Languages, SampleStoryTest, testing::Values("en", "ru", "ja"),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace Plotvane
