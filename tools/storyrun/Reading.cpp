#include "Reading.h"

#include <algorithm>
#include <filesystem>

#include "StoryLines.h"
#include "app/StoryPlayer.h"
#include "engine/CommandListRewriter.h"
#include "engine/ResumePoint.h"
#include "resources/FileSystemResourceProvider.h"
#include "resources/LocalFileStore.h"
#include "story/AppData.h"
#include "story/DramaLoader.h"
#include "story/StoryRecords.h"
#include "story/commands/General.h"

using namespace Plotvane;

namespace {

constexpr float FrameSeconds = 1 / 30.0f;
/// A story that does nothing for so long has nowhere to go on, in seconds of played time.
constexpr double Patience = 600;

std::optional<Data::DramaData> LoadStory(ResourceProvider& files, const RecordTypes& types) {
  std::optional<Data::DramaData> story;
  files.LendData("drama.dat", [&](std::optional<ByteView> file) {
    if (file) story = BinarySerializer(types).Deserialize<Data::DramaData>(*file);
  });
  return story;
}

/// The variables at a command as the assignments of its state leave them; those of earlier states are unknown.
/// None when the chapter has no such command or state.
std::optional<Engine::Variables> VariablesAt(ResourceProvider& files, const RecordTypes& types,
                                             const std::string& path, const std::string& id) {
  std::optional<Chapter> chapter;
  files.LendData(path, [&](std::optional<ByteView> file) { chapter = DramaLoader(types).LoadChapter(file); });
  if (!chapter) return Engine::Variables();
  for (const Chapter::CommandState& state : chapter->states) {
    if (state.id == id) return Engine::Variables();
    if (std::ranges::none_of(state.commands, [&](const CommandPtr& c) { return c && c->id == id; })) continue;
    ExpressionEvaluator evaluator;
    for (const CommandPtr& assignment : AssignmentsBefore(CommandListRewriter::Rewrite(state.commands, {}), id)) {
      evaluator.Execute(static_cast<const Commands::Expression&>(*assignment).expression);
    }
    return evaluator.variables;
  }
  return {};
}

/// The hand of the reader.
class Reader {
 public:
  Reader(const std::optional<Script>& script, StoryLines& lines) : script(script), lines(lines) {}

  /// What the player does in this frame.
  void Act(double time, FrameInput& input) {
    if (script) {
      Follow(time, input);
    } else if (lines.IsWaiting() && !lines.Answer()) {
      Tap(input, static_cast<float>(input.screenWidth) / 2, static_cast<float>(input.screenHeight) / 2);
    }
  }
  bool HasLeft() const { return left; }

 private:
  void Follow(double time, FrameInput& input) {
    for (; next < script->actions.size() && script->actions[next].time <= time; ++next) {
      const Script::Action& action = script->actions[next];
      switch (action.kind) {
        case Script::Action::Kind::Tap:
          if (input.pointerPressed) return;  // one in a frame
          // Without a screen there is nothing to aim at: a tap takes the first answer.
          if (!lines.Answer()) Tap(input, action.x, action.y);
          break;
        case Script::Action::Kind::Key:
          (action.name == "escape" ? input.backPressed : input.spacePressed) = true;
          break;
        case Script::Action::Kind::Shot:
          break;
        case Script::Action::Kind::End:
          left = true;
          return;
      }
    }
  }
  static void Tap(FrameInput& input, float x, float y) {
    input.pointerX = x;
    input.pointerY = y;
    input.pointerPressed = true;
  }

  const std::optional<Script>& script;
  StoryLines& lines;
  std::size_t next = 0;
  bool left = false;
};

/// Plays until the story or the script ends. Returns why it did not.
std::string PlayToEnd(Engine& engine, StoryLines& lines, Reader& reader, std::pair<int, int> size) {
  double time = 0;
  double lastEvent = 0;
  while (lines.End().empty()) {
    int count = lines.Count();
    FrameInput input{.seconds = FrameSeconds, .screenWidth = size.first, .screenHeight = size.second};
    reader.Act(time, input);
    if (reader.HasLeft()) {
      lines.Write({"end", "script"});
      return "";
    }
    engine.StepFrame(input);
    time += FrameSeconds;
    if (lines.Count() != count) lastEvent = time;
    if (time - lastEvent > Patience) return "the story does not go on from state " + engine.StateID();
  }
  StoryLines::Words last = lines.End();
  last.insert(last.begin(), "end");
  lines.Write(last);
  return "";
}

}  // namespace

std::string Read(const Options& options, const std::optional<Script>& script, std::ostream& out) {
  RecordTypes types;
  RegisterStoryRecords(types);
  FileSystemResourceProvider files(options.folder);
  auto story = LoadStory(files, types);
  if (!story || !story->drama) return (options.folder / "drama.dat").string() + " is missing or damaged";
  const Drama::DramaData& drama = *story->drama;

  auto numberOf = [](const auto& list) { return static_cast<int>(list.size()); };
  int episodes = numberOf(drama.episodes);
  if (options.episode > episodes) return "the last episode is number " + std::to_string(episodes);
  const auto& episode = drama.episodes[static_cast<std::size_t>(options.episode - 1)];
  int chapters = numberOf(episode.chapters);
  if (options.chapter > chapters) return "the last chapter is number " + std::to_string(chapters);
  const auto& chapter = episode.chapters[static_cast<std::size_t>(options.chapter - 1)];

  SaveData save;
  save.episodeId = episode.id;
  save.chapterId = chapter.id;
  if (options.from) {
    save.commandId = options.from;
    auto variables = VariablesAt(files, types, chapter.path, *options.from);
    if (!variables) return "the chapter has no command " + *options.from;
    save.variables = *variables;
  }

  // Nothing is saved, so nothing is kept there.
  LocalFileStore store(std::filesystem::temp_directory_path() / "storyrun");
  StoryPlayer player({files, types, store});
  auto lines = std::make_shared<StoryLines>(player.engine, out);
  player.engine.RegisterModule(lines, false, -1);
  player.content->SetUiHost(lines.get());
  player.content->SetListener(lines.get());

  std::string error;
  player.Play(drama, save, [&](const std::string& result) { error = result; });
  if (!error.empty()) return error + ": " + chapter.path;
  Reader reader(script, *lines);
  bool isLandscape = drama.orientation == Drama::DramaData::Orientation::Landscape;
  auto usualSize = isLandscape ? std::pair(1280, 720) : std::pair(720, 1280);
  return PlayToEnd(player.engine, *lines, reader, options.size.value_or(usualSize));
}
