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
/// It has the modules that need neither picture nor sound. Others join through `engine.RegisterModule` before
/// a chapter plays; the story screen is given to `content`.
class StoryPlayer {
 public:
  struct Services {
    /// The files of the story.
    ResourceProvider& files;
    /// Every record that may stand in them.
    const RecordTypes& types;
    /// Keeps the backlog.
    LocalFileStore& store;
  };

  StoryPlayer(const Services& services, Scheduler& scheduler);

  Engine engine;
  const std::shared_ptr<Content> content;
  const std::shared_ptr<Experimental> experimental;
  /// The lines read so far; a new one for every chapter.
  std::shared_ptr<BacklogRecorder> backlog;

  /// Names the folder of the backlog.
  std::string language = "en";
  /// The backlog is wrapped as Japanese is.
  bool japaneseMode = false;
  /// Receives the layout of the scene before each chapter that has one. What it answers is kept until the
  /// chapter plays.
  std::function<std::shared_ptr<const void>(Drama::Scene2DData)> onSceneLayout;

  /// Plays the chapter that the save names, from its position on. Stop the task when another chapter is to
  /// play.
  Task<Result<>> Play(const Drama::DramaData& drama, SaveData save);

  // The same in two steps, for those who have something to do in between.

  /// Installs the chapter with the save's variables. A position that the story has no longer is forgotten.
  Task<Result<>> Load(const Drama::DramaData& drama, SaveData save);
  /// Ends when the reader sees the place.
  Task<> Begin();

 private:
  /// None when the file is missing or holds something else.
  template <class Record>
  Task<std::optional<Record>> Read(std::string path,
                                   std::optional<Record> (DramaLoader::*read)(std::optional<ByteView>) const);

  const Services services;
  Scheduler& scheduler;
  Engine::Target position;
  std::shared_ptr<const void> lastScene;
};

}  // namespace Plotvane
