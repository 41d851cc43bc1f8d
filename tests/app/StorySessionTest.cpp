#include <fstream>

#include <gtest/gtest.h>

#include "Pixels.h"
#include "TemporaryFolder.h"
#include "app/StorySession.h"
#include "nodes/SceneNodes.h"
#include "platform/files/Files.h"
#include "platform/files/LocalFileStore.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/BinarySerializer.h"
#include "story/Commands.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

namespace UI = Commands::UI;

/// Two chapters: a line that counts its readings, a choice of three, two dialogs.
class StorySessionTest : public testing::Test {
 protected:
  void SetUp() override {
    RegisterStoryRecords(types);
    RegisterNodeDescriptions(types);
    Data::DramaData data;
    auto& episode = data.drama.emplace().episodes.emplace_back();
    episode.id = "episode";
    for (const char* id : {"one", "two"}) {
      auto& chapter = episode.chapters.emplace_back();
      chapter.id = id;
      chapter.path = std::string(id) + ".dat";
    }
    Write("drama.dat", data);

    Begin("one", "start");
    Add<Commands::Expression>().expression = "visits++";
    Say("Hello, <variable visits/>");
    Say(std::string(300, 'x'));
    Begin("", "choose");
    Add<UI::Text>().text = "Choose";
    Offer<UI::Choice>("Free", "free");
    Offer<UI::PremiumChoice>("Cheap", "cheap");
    Offer<UI::PremiumChoice>("Dear", "dear");
    Begin("", "free");
    Say("It was free");
    Begin("", "cheap");
    Add<UI::Popup>().text = "Bought";
    auto& question = Add<UI::PopupYesNo>();
    question.startTime = 0.01f;
    question.text = "Happy?";
    question.nextYesID = question.nextNoID = "end";
    Begin("", "dear");
    Begin("", "end");
    Add<UI::ChapterEnd>();
    Write("one.dat", chapter);
    Begin("two", "second");
    Add<Commands::Experimental::TextBoxLeftMargin>().value = 40;
    Say("Chapter two, <variable visits/>");
    Write("two.dat", chapter);
    std::ofstream(folder.path / "products.txt") << "cheap 12\ndear 40\n";

    std::string error;
    ASSERT_TRUE(window);
    Open();
  }

  template <class T>
  void Write(const char* name, const T& root) {
    ASSERT_FALSE(Files::Write(folder.path / name, BinarySerializer(types).Serialize(root).value()));
  }
  void Begin(const std::string& newChapter, const char* state) {
    if (!newChapter.empty()) chapter = {.id = newChapter, .states = {}};
    chapter.states.push_back({.id = state, .commands = {}});
  }
  template <class T>
  T& Add() {
    auto command = std::make_shared<T>();
    chapter.states.back().commands.push_back(command);
    return *command;
  }
  void Say(const std::string& text) { Add<Commands::Content>().text = text; }
  template <class T>
  void Offer(const char* text, const char* target) {
    auto& choice = Add<T>();
    choice.text = text;
    choice.nextID = choice.purchaseID = target;
  }

  /// Starts the application, or starts it again.
  void Open() {
    session.reset();
    saves.reset();
    stage.reset();
    std::string error;
    stage = Stage::Open(*window, {files, types, store}, {}, error);
    ASSERT_TRUE(stage) << error;
    settings.emplace(folder.path / "settings");
    saves.emplace(stage->player.engine, store, types);
    saves->Load("", "en");
    story = StorySession::Story::Read(folder.path, types);
    ASSERT_TRUE(story);
    shop.emplace(*settings, story->prices);
    session.emplace(*stage, story->drama, *saves, *shop);
    session->Resume();
    Wait(1);
  }
  void Wait(float seconds) {
    for (float time = 0; time < seconds; time += 1 / 30.0f) {
      stage->Step(1 / 30.0f, input);
      session->Step(1 / 30.0f);
      input.pointerPressed = input.pointerReleased = input.backPressed = input.spacePressed = false;
    }
  }
  void Tap(Vec2 pixel) {
    input.pointer = pixel;
    input.pointerInside = input.pointerPressed = input.pointerDown = true;
    Wait(0.01f);
    input.pointerDown = false;
    input.pointerReleased = true;
    Wait(0.5f);
  }
  void TapStory() { Tap({360, 1200}); }
  void TapOn(Ui::Element& element) {
    stage->canvas.LayOutNow();
    const Rect area = element.Area();
    Tap(element.ToCanvas().Apply({area.x + area.width / 2, area.y + area.height / 2}) *
        stage->canvas.PixelsPerUnit());
  }
  void TapOn(const char* name) { TapOn(*stage->view->Root().Find(name)); }
  void TapOption(std::size_t index) { TapOn(*stage->view->Root().Find("choices")->Children().at(index)); }
  bool IsShown(const char* name) { return stage->view->Root().Find(name)->IsShown(); }
  std::string Shown() { return stage->view->Root().Find<Ui::Text>("text")->GetText(); }

  TemporaryFolder folder;
  RecordTypes types;
  Chapter chapter;
  FileSystemResourceProvider files{folder.path};
  LocalFileStore store{folder.path / "data"};
  Window* const window = Testing::SharedWindow(720, 1280);
  std::unique_ptr<Stage> stage;
  std::optional<Settings> settings;
  std::optional<LocalSaveStore> saves;
  std::optional<StorySession::Story> story;
  std::optional<LocalShop> shop;
  std::optional<StorySession> session;
  Input input;
};

TEST_F(StorySessionTest, AReaderTapsThroughAChapter) {
  EXPECT_EQ(Shown(), "Hello, 1");
  TapStory();
  EXPECT_FALSE(stage->presenter->IsTypingDone());
  input.spacePressed = true;
  Wait(0.1f);
  EXPECT_TRUE(stage->presenter->IsTypingDone())
      << "the space key is a tap, and the first one completes the line";
  EXPECT_EQ(Shown(), std::string(300, 'x'));

  TapOn("close");
  EXPECT_FALSE(IsShown("textBox"));
  TapStory();
  EXPECT_TRUE(IsShown("textBox"));
  EXPECT_EQ(Shown(), std::string(300, 'x')) << "that tap only brings the text back";

  TapOn("openBacklog");
  EXPECT_TRUE(stage->presenter->IsBacklogVisible());
  input.backPressed = true;
  Wait(0.1f);
  EXPECT_FALSE(stage->presenter->IsBacklogVisible());

  TapOn("autoOff");
  Wait(12);
  EXPECT_EQ(Shown(), "Choose") << "auto mode read on";
  TapStory();
  EXPECT_TRUE(IsShown("questions")) << "a choice wants an answer";

  TapOption(2);
  EXPECT_TRUE(stage->view->Modal().HasOpen()) << "40 rubies are more than there are";
  TapOn("ok");
  TapOption(1);
  input.backPressed = true;
  Wait(0.3f);
  EXPECT_EQ(stage->player.engine.StateID(), "choose") << "refused";
  TapOption(1);
  TapOn("confirm");
  EXPECT_EQ(stage->player.engine.StateID(), "cheap");
  EXPECT_EQ(settings->GetInt("rubies"), 18);

  TapOn("ok");
  TapOn("confirm");
  EXPECT_EQ(stage->player.engine.StateID(), "end");
  TapOn("continue");
  Wait(1);
  EXPECT_EQ(Shown(), "Chapter two, 1");
  EXPECT_EQ(stage->view->Root().Find("textBox")->motion.offset.x, 40);
}

TEST_F(StorySessionTest, AChapterThatCantBeReadIsTriedAgain) {
  const Bytes whole = Files::Read(folder.path / "one.dat").value();
  ASSERT_FALSE(Files::Write(folder.path / "one.dat", AsBytes("damaged")));
  session->StartAnew();
  EXPECT_TRUE(stage->view->Modal().HasOpen());
  Wait(0.5f);
  TapOn("ok");
  EXPECT_TRUE(stage->view->Modal().HasOpen()) << "still damaged";
  ASSERT_FALSE(Files::Write(folder.path / "one.dat", whole));
  TapOn("ok");
  Wait(1);
  EXPECT_FALSE(stage->view->Modal().HasOpen());
  EXPECT_EQ(Shown(), "Hello, 1");
}

TEST_F(StorySessionTest, ReadingGoesOnWhereItStopped) {
  TapStory();
  Open();
  Wait(3);
  EXPECT_EQ(Shown(), std::string(300, 'x'));
  EXPECT_EQ(stage->player.engine.GetVariables()["visits"], "1") << "the state does not count twice";
  TapStory();
  TapOption(0);
  EXPECT_EQ(Shown(), "It was free");
  Open();
  EXPECT_EQ(Shown(), "It was free");
  session->StartAnew();
  Wait(1);
  EXPECT_EQ(Shown(), "Hello, 1");
}

}  // namespace
}  // namespace Plotvane
