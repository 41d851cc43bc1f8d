#include "app/StoryPlayer.h"

#include <algorithm>
#include <utility>

#include "modules/General.h"
#include "resources/ResourceProvider.h"
#include "story/DramaLoader.h"

namespace Plotvane {

struct StoryPlayer::Request {
  Drama::DramaData::Chapter chapter;
  SaveData save;
  std::string playerName;
  std::string backlogPath;
  Result done;
};

StoryPlayer::StoryPlayer(const Services& services)
    : content(std::make_shared<Content>(engine)),
      experimental(std::make_shared<Experimental>()),
      services(services) {
  engine.RegisterModule(std::make_shared<General>(engine));
  engine.RegisterModule(experimental);
  // First to be offered taps.
  engine.RegisterModule(content, false, -100);
}

void StoryPlayer::Play(const Drama::DramaData& drama, const SaveData& save, Result done) {
  auto episode = std::ranges::find(drama.episodes, save.episodeId, &Drama::DramaData::Episode::id);
  if (episode == drama.episodes.end()) return done("The story has no such episode");
  auto chapter = std::ranges::find(episode->chapters, save.chapterId, &Drama::DramaData::Chapter::id);
  if (chapter == episode->chapters.end()) return done("The episode has no such chapter");

  auto number = episode - drama.episodes.begin() + 1;
  latest = std::make_shared<Request>(
      Request{*chapter, save, save.nickName.value_or(drama.defaultPlayerName),
              language + "/backlog" + (number > 1 ? std::to_string(number) : ""), std::move(done)});
  LoadLayout(latest);
}

void StoryPlayer::LoadLayout(const std::shared_ptr<Request>& request) {
  auto path = request->chapter.modules.find("Scene2D");
  if (path == request->chapter.modules.end()) return LoadChapter(request);
  services.files.LendData(path->second, [this, weak = std::weak_ptr(request)](std::optional<ByteView> file) {
    auto request = weak.lock();
    if (!request) return;
    auto layout = DramaLoader(services.types).LoadScene2DData(file);
    if (!layout) return Finish("scene data load error");
    if (onSceneLayout) onSceneLayout(std::move(*layout));
    LoadChapter(request);
  });
}

void StoryPlayer::LoadChapter(const std::shared_ptr<Request>& request) {
  services.files.LendData(request->chapter.path,
                          [this, weak = std::weak_ptr(request)](std::optional<ByteView> file) {
                            auto request = weak.lock();
                            if (!request) return;
                            auto chapter = DramaLoader(services.types).LoadChapter(file);
                            if (!chapter) return Finish("chapter data load error");
                            Start(*request, std::make_shared<Chapter>(std::move(*chapter)));
                          });
}

void StoryPlayer::Start(const Request& request, std::shared_ptr<Chapter> chapter) {
  backlog = std::make_shared<BacklogRecorder>(engine, services.store);
  backlog->japaneseMode = japaneseMode;
  engine.RegisterModule(backlog, true);
  backlog->Load(request.backlogPath);

  engine.SetChapter(std::move(chapter));
  engine.GetVariables() = request.save.variables;
  engine.GetVariables()["player"] = request.playerName;
  // A newer version of the story may have lost the place.
  Engine::Target position = request.save.commandId;
  if (position && !engine.HasCommand(*position)) position.reset();
  if (!position) backlog->Clear();  // all of it is to be read again
  engine.Load(position, [this, weak = std::weak_ptr(latest)] {
    if (!weak.expired()) Finish("");
  });
}

void StoryPlayer::Finish(const std::string& error) {
  // The next call may come from within the report.
  std::exchange(latest, nullptr)->done(error);
}

}  // namespace Plotvane
