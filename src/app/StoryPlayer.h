#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/Result.h"
#include "engine/Engine.h"
#include "modules/BacklogRecorder.h"
#include "modules/Content.h"
#include "modules/Experimental.h"
#include "platform/tasks/Scheduler.h"
#include "story/DramaData.h"
#include "story/DramaLoader.h"
#include "story/SaveData.h"
#include "story/Scene2DData.h"

namespace Plotvane {

class LocalFileStore;
class RecordTypes;
class ResourceProvider;

/// Plays the chapters of a story from its files.
///
/// Contains only modules that need neither graphics nor audio. Register others with `engine.RegisterModule`
/// before a chapter starts, and pass the story's UI to `content`.
class StoryPlayer {
 public:
  struct Services {
    /// The files of the story.
    ResourceProvider& files;
    /// Must contain all record types that the files of the story use.
    const RecordTypes& types;
    /// Used to store the backlog.
    LocalFileStore& store;
  };

  StoryPlayer(const Services& services, Scheduler& scheduler);

  Engine engine;
  const std::shared_ptr<Content> content;
  const std::shared_ptr<Experimental> experimentalCommands;
  /// The texts shown so far. Replaced for each chapter.
  std::shared_ptr<BacklogRecorder> backlog;

  /// The language of the story. Also the name of the folder that contains its backlog.
  std::string language = "en";
  /// Whether the backlog uses Japanese line breaking.
  bool japaneseMode = false;
  /// Called before a chapter starts, to replace the scene's layout. The returned object is released when the
  /// chapter has started. It can be a snapshot that covers the scene until then.
  std::function<std::shared_ptr<const void>(Drama::Scene2DData)> replaceScene;

  /// Loads and starts the save's chapter at the saved position. Stop the task before another chapter is
  /// played.
  Task<Result<>> Play(const Drama::DramaData& story, SaveData save);

  // The two steps of `Play`.

  /// Loads the chapter of a save. If the story no longer has the command at which the save continues, the
  /// chapter will start from its beginning.
  Task<Result<>> Load(const Drama::DramaData& story, SaveData save);
  /// Starts the loaded chapter. The task ends when the chapter is visible.
  Task<> StartLoadedChapter();

 private:
  /// Decodes a file. The argument is empty if the file is missing. Returns nothing if the file is corrupt.
  template <class Record>
  using Decoder = std::function<std::optional<Record>(std::optional<ByteView> file)>;
  template <class Record>
  Task<std::optional<Record>> ReadRecord(std::string path, Decoder<Record> decode);
  Task<bool> LoadSceneLayout(Drama::DramaData::Chapter chapter);
  Task<bool> LoadCommands(std::string path);
  std::string BacklogPath(std::size_t episodeNumber) const;
  void RestorePosition(const SaveData& save);
  void LoadBacklog(const std::string& path);

  const Services services;
  Scheduler& scheduler;
  /// The command at which the loaded chapter starts. Without a value, it starts from its beginning.
  Engine::JumpTarget startPosition;
  /// The result of `replaceScene`, such as a snapshot of the previous scene. Released when the chapter
  /// starts.
  std::shared_ptr<const void> previousScene;
};

}  // namespace Plotvane
