#include "app/StorySession.h"

#include <fstream>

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
  std::ifstream products(folder / "products.txt");
  std::string id;
  for (int price = 0; products >> id >> price;) story.prices[id] = price;
  return story;
}

StorySession::StorySession(Theatre& theatre, const Drama::DramaData& drama, LocalSaveStore& saves, Shop& shop)
    : theatre(theatre), drama(drama), saves(saves), shop(shop) {
  theatre.player.content->SetListener(this);
  theatre.premiumPrice = [this](const std::string& id) { return this->shop.Price(id); };
  theatre.buyPremium = [this](const std::string& id, std::function<void()> onBought) { Buy(id, onBought); };
}

StorySession::~StorySession() {
  theatre.player.content->SetListener(nullptr);
  saves.Save();
  SaveBacklog();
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
  if (theatre.player.backlog) theatre.player.backlog->Clear();
  SaveBacklog();
  Play();
}

void StorySession::Play() {
  theatre.presenter->CloseDialogs();
  theatre.player.Play(drama, *saves.GetSaveData(), [this](const std::string& error) {
    if (error.empty()) return;
    Log::Error(error);
    theatre.view->Modal().ShowMessage(theatre.texts.Get("game.notLoaded"), theatre.texts.Get("game.tryAgain"),
                                      [this] { Play(); });
  });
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
  GameModalUI& modal = theatre.view->Modal();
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
  saves.SetCommand(nextCommandId, true, [this] { SaveBacklog(); });
}

bool StorySession::OnChoice(const std::string&, const std::string& nextCommandId,
                            const std::string& purchaseId) {
  if (shop.Price(purchaseId) > 0) return false;
  saves.SetCommand(nextCommandId, false, [this] { SaveBacklog(); });
  Report();
  return true;
}

void StorySession::OnChapterEnd(const std::string& commandId) {
  saves.SetCommand(commandId, false, [this] { SaveBacklog(); });
  Report();
  ShowChapterEnd();
}

void StorySession::OnJumpToChapter(const std::string&, const std::string& nextChapterId) {
  if (const auto place = drama.FindChapter(nextChapterId))
    return StartChapter(*place, theatre.player.engine.GetVariables());
  Log::Error("The story has no chapter " + nextChapterId);
}

void StorySession::SaveBacklog() {
  if (theatre.player.backlog && saves.GetSaveData())
    theatre.player.backlog->Save(saves.GetSaveData()->commandId);
}

void StorySession::Report() {
  if (onProgress && saves.GetSaveData()) onProgress(*saves.GetSaveData());
}

// --- Options that cost rubies

void StorySession::Buy(const std::string& id, const std::function<void()>& onBought) {
  const int price = shop.Price(id), rubies = shop.Rubies();
  GameModalUI& modal = theatre.view->Modal();
  if (rubies < price) {
    modal.ShowMessage(theatre.texts.Get("game.notEnoughRubies"),
                      Text("game.notEnoughRubiesText", price, rubies), {});
    return;
  }
  const auto pay = [this, id, onBought] {
    // Until the answer is there no tap may buy again.
    theatre.view->SetBusy(true);
    shop.Buy(id, [this, onBought](const std::string& error) {
      theatre.view->SetBusy(false);
      if (error.empty()) return onBought();
      Log::Warning("Nothing was bought: " + error);
      theatre.view->Modal().ShowMessage("", theatre.texts.Get("game.notBought"), {});
    });
  };
  modal.ShowYesNoModal("", Text("game.buyText", price, rubies), pay, {});
}

std::string StorySession::Text(const std::string& key, int first, int second) const {
  std::string text = theatre.texts.Get(key);
  for (const auto& [mark, number] : {std::pair{"{0}", first}, std::pair{"{1}", second}}) {
    if (const auto at = text.find(mark); at != text.npos) text.replace(at, 3, std::to_string(number));
  }
  return text;
}

}  // namespace Plotvane
