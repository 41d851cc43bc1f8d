#include "app/StorySession.h"

#include <sstream>

#include "base/Log.h"
#include "platform/files/Files.h"
#include "story/BinarySerializer.h"

namespace Plotvane {

std::optional<StorySession::Story> StorySession::Story::Read(const std::filesystem::path& folder,
                                                             const RecordTypes& types) {
  const auto bytes = Files::Read(folder / "drama.dat");
  if (!bytes) return {};
  auto data = BinarySerializer(types).Deserialize<Data::DramaData>(*bytes);
  if (!data || !data->drama || data->drama->episodes.empty()) return {};
  Story story{std::move(*data->drama), {}};
  const auto list = Files::Read(folder / "products.txt");
  std::istringstream products(list ? std::string(AsText(*list)) : "");
  std::string id;
  for (int price = 0; products >> id >> price;) story.prices[id] = price;
  return story;
}

StorySession::StorySession(Stage& stage, const Drama::DramaData& drama, LocalSaveStore& saves, Shop& shop)
    : stage(stage), drama(drama), saves(saves), shop(shop) {
  stage.player.content->SetListener(this);
  stage.presenter->SetListener(this);
  saves.beforeWrite = [this] {
    if (this->stage.player.backlog) this->stage.player.backlog->Save();
  };
}

StorySession::~StorySession() {
  playing.Stop();
  stage.player.content->SetListener(nullptr);
  stage.presenter->SetListener(nullptr);
  saves.Save();
  saves.beforeWrite = {};
}

std::optional<StorySession::Place> StorySession::CurrentPlace() const {
  const auto& save = saves.GetSaveData();
  const auto place = save ? drama.FindChapter(save->chapterId) : std::nullopt;
  return place && drama.episodes[place->episode].id == save->episodeId ? place : std::nullopt;
}

void StorySession::Resume() {
  if (!CurrentPlace()) return StartAnew();
  Report();  // it may have been reached while nobody listened
  Play();
}

void StorySession::StartAnew() {
  StartChapter({}, {});
}

void StorySession::StartChapter(Place place, const Engine::Variables& variables) {
  const auto& episode = drama.episodes[place.episode];
  SaveData save;
  if (saves.GetSaveData()) save.nickName = saves.GetSaveData()->nickName;
  save.episodeId = episode.id;
  save.chapterId = episode.chapters[place.chapter].id;
  save.variables = save.variablesInit = variables;
  saves.GetSaveData() = save;
  saves.Save();
  Report();
  if (stage.player.backlog) stage.player.backlog->Clear();
  Play();
}

void StorySession::Play() {
  stage.presenter->CloseDialogs();
  playing.Stop();
  playing = stage.scheduler.Start(PlayChapter());
}

Task<> StorySession::PlayChapter() {
  const Result<> played = co_await stage.player.Play(drama, *saves.GetSaveData());
  if (played) co_return;
  Log::Error(played.error().message);
  stage.view->Modal().ShowMessage(stage.texts.Get("game.notLoaded"), stage.texts.Get("game.tryAgain"),
                                  [this] { Play(); });
}

void StorySession::Restart() {
  if (const auto place = CurrentPlace()) StartChapter(*place, saves.GetSaveData()->variablesInit);
}

void StorySession::ShowChapterEnd() {
  const auto place = CurrentPlace();
  if (!place) return;
  const auto restart = [this] { Restart(); };
  const auto goTo = [this](Place next) {
    return [this, next] { StartChapter(next, saves.GetSaveData()->variables); };
  };
  GameModalUI& modal = stage.view->Modal();
  if (place->chapter + 1 < drama.episodes[place->episode].chapters.size()) {
    modal.ShowChapterEnd(true, restart, goTo({place->episode, place->chapter + 1}), {});
    return;
  }
  const auto restartEpisode = [this, place] { StartChapter({place->episode, 0}, {}); };
  const bool isLast = place->episode + 1 == drama.episodes.size();
  modal.ShowGameEnd(restart, restartEpisode, isLast ? GameModalUI::Action() : goTo({place->episode + 1, 0}),
                    {});
}

// --- What the story reports

void StorySession::OnInput(const Engine::Target& nextCommandId) {
  Reach(nextCommandId, true);
}

bool StorySession::OnChoice(const std::string&, const std::string& nextCommandId,
                            const std::string& purchaseId) {
  if (shop.Price(purchaseId) > 0) return false;
  Reach(nextCommandId, false);
  Report();
  return true;
}

void StorySession::OnChapterEnd(const std::string& commandId) {
  Reach(commandId, false);
  Report();
  ShowChapterEnd();
}

void StorySession::OnJumpToChapter(const std::string&, const std::string& nextChapterId) {
  if (const auto place = drama.FindChapter(nextChapterId))
    return StartChapter(*place, saves.GetSaveData()->variablesInit);
  Log::Error("The story has no chapter " + nextChapterId);
}

void StorySession::Reach(const Engine::Target& position, bool delayed) {
  stage.player.backlog->Mark(position);
  saves.SetCommand(position, delayed, {});
}

std::string StorySession::GetBacklogText() {
  return stage.player.backlog ? stage.player.backlog->GetText() : "";
}

void StorySession::Report() {
  if (onProgress && saves.GetSaveData()) onProgress(*saves.GetSaveData());
}

// --- Options that cost rubies

void StorySession::BuyPremium(const std::string& id, std::function<void()> onBought) {
  const int price = shop.Price(id), rubies = shop.Rubies();
  GameModalUI& modal = stage.view->Modal();
  if (rubies < price) {
    modal.ShowMessage(stage.texts.Get("game.notEnoughRubies"),
                      Text("game.notEnoughRubiesText", price, rubies), {});
    return;
  }
  const auto pay = [this, id, onBought] {
    // Until the answer is there no tap may buy again.
    stage.view->SetBusy(true);
    shop.Buy(id, [this, onBought](const std::string& error) {
      stage.view->SetBusy(false);
      if (error.empty()) return onBought();
      Log::Warning("Nothing was bought: " + error);
      stage.view->Modal().ShowMessage("", stage.texts.Get("game.notBought"), {});
    });
  };
  modal.ShowYesNoModal("", Text("game.buyText", price, rubies), pay, {});
}

std::string StorySession::Text(const std::string& key, int first, int second) const {
  std::string text = stage.texts.Get(key);
  for (const auto& [mark, number] : {std::pair{"{0}", first}, std::pair{"{1}", second}}) {
    if (const auto at = text.find(mark); at != text.npos) text.replace(at, 3, std::to_string(number));
  }
  return text;
}

}  // namespace Plotvane
