#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/Engine.h"
#include "modules/BacklogRecorder.h"
#include "modules/Content.h"
#include "modules/Experimental.h"
#include "story/DramaData.h"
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
  /// Empty when the chapter plays.
  using Result = std::function<void(const std::string& error)>;

  explicit StoryPlayer(const Services& services);

  Engine engine;
  const std::shared_ptr<Content> content;
  const std::shared_ptr<Experimental> experimental;
  /// The lines read so far; a new one for every call of `Play`.
  std::shared_ptr<BacklogRecorder> backlog;

  /// Names the folder of the backlog.
  std::string language = "en";
  /// The backlog is wrapped as Japanese is.
  bool japaneseMode = false;
  /// Receives the layout of the scene before each chapter that has one.
  std::function<void(Drama::Scene2DData)> onSceneLayout;

  /// Plays the chapter that the save names, from its position on. A later call overtakes one that still
  /// loads.
  void Play(const Drama::DramaData& drama, const SaveData& save, Result done);
  /// Between `Play` and its result.
  bool IsLoading() const { return latest != nullptr; }

 private:
  struct Request;
  void LoadLayout(const std::shared_ptr<Request>& request);
  void LoadChapter(const std::shared_ptr<Request>& request);
  void Start(const Request& request, std::shared_ptr<Chapter> chapter);
  /// Reports the result of the latest call.
  void Finish(const std::string& error);

  Services services;
  /// The call of `Play` that still loads; what comes for an earlier one is dropped.
  std::shared_ptr<Request> latest;
};

}  // namespace Plotvane
