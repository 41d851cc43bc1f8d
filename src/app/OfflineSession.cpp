#include "app/OfflineSession.h"

#include <algorithm>
#include <fstream>

#include "base/Log.h"
#include "platform/files/Files.h"
#include "story/BinarySerializer.h"

namespace Plotvane {
namespace {

constexpr const char* Rubies = "rubies";
constexpr int RubiesAtFirst = 30;

}  // namespace

std::optional<OfflineSession::Story> OfflineSession::Story::Read(const std::filesystem::path& folder,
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

OfflineSession::OfflineSession(Theatre& theatre, Story story, LocalSaveStore& saves, Settings& settings)
    : theatre(theatre), story(std::move(story)), saves(saves), settings(settings) {
  theatre.player.content->SetListener(this);
  theatre.premiumPrice = [this](const std::string& id) { return GetPrice(id); };
  theatre.buyPremium = [this](const std::string& id, std::function<void()> onBought) { Buy(id, onBought); };
}

OfflineSession::~OfflineSession() {
  theatre.player.content->SetListener(nullptr);
  saves.Save();
  SaveBacklog();
}

std::optional<OfflineSession::Place> OfflineSession::CurrentPlace() {
  const auto& save = saves.GetSaveData();
  if (!save) return {};
  for (std::size_t e = 0; e < story.drama.episodes.size(); ++e) {
    const auto& episode = story.drama.episodes[e];
    const auto chapter = std::ranges::find(episode.chapters, save->chapterId, &Drama::DramaData::Chapter::id);
    if (episode.id == save->episodeId && chapter != episode.chapters.end()) {
      return Place{e, static_cast<std::size_t>(chapter - episode.chapters.begin())};
    }
  }
  return {};
}

void OfflineSession::Resume() {
  if (CurrentPlace()) return Play();
  StartAnew();
}

void OfflineSession::StartAnew() {
  StartChapter({}, {});
}

void OfflineSession::StartChapter(Place place, const Engine::Variables& variables) {
  const auto& episode = story.drama.episodes[place.episode];
  SaveData save;
  save.episodeId = episode.id;
  save.chapterId = episode.chapters[place.chapter].id;
  save.variables = save.variablesInit = variables;
  saves.GetSaveData() = save;
  saves.Save();
  if (theatre.player.backlog) theatre.player.backlog->Clear();
  SaveBacklog();
  Play();
}

void OfflineSession::Play() {
  theatre.presenter->CloseDialogs();
  theatre.player.Play(story.drama, *saves.GetSaveData(), [](const std::string& error) {
    if (!error.empty()) Log::Error(error);
  });
}

void OfflineSession::Restart() {
  const Engine::Variables variables = saves.GetSaveData()->variablesInit;
  if (const auto place = CurrentPlace()) StartChapter(*place, variables);
}

void OfflineSession::ShowChapterEnd() {
  const auto place = CurrentPlace();
  if (!place) return;
  const auto restart = [this] { Restart(); };
  const auto goTo = [this](Place next) {
    return [this, next] { StartChapter(next, saves.GetSaveData()->variables); };
  };
  GameModalUI& modal = theatre.view->Modal();
  if (place->chapter + 1 < story.drama.episodes[place->episode].chapters.size()) {
    modal.ShowChapterEnd(true, restart, goTo({place->episode, place->chapter + 1}), {});
    return;
  }
  const auto restartEpisode = [this, place] { StartChapter({place->episode, 0}, {}); };
  const bool isLast = place->episode + 1 == story.drama.episodes.size();
  modal.ShowGameEnd(restart, restartEpisode, isLast ? GameModalUI::Action() : goTo({place->episode + 1, 0}),
                    {});
}

// --- What the story reports

void OfflineSession::OnInput(const Engine::Target& nextCommandId) {
  saves.SetCommand(nextCommandId, true, [this] { SaveBacklog(); });
}

bool OfflineSession::OnChoice(const std::string&, const std::string& nextCommandId,
                              const std::string& purchaseId) {
  if (GetPrice(purchaseId) > 0) return false;
  saves.SetCommand(nextCommandId, false, [this] { SaveBacklog(); });
  return true;
}

void OfflineSession::OnChapterEnd(const std::string& commandId) {
  saves.SetCommand(commandId, false, [this] { SaveBacklog(); });
  ShowChapterEnd();
}

void OfflineSession::OnJumpToChapter(const std::string&, const std::string& nextChapterId) {
  for (std::size_t e = 0; e < story.drama.episodes.size(); ++e) {
    const auto& chapters = story.drama.episodes[e].chapters;
    const auto chapter = std::ranges::find(chapters, nextChapterId, &Drama::DramaData::Chapter::id);
    if (chapter == chapters.end()) continue;
    return StartChapter({e, static_cast<std::size_t>(chapter - chapters.begin())},
                        theatre.player.engine.GetVariables());
  }
  Log::Error("The story has no chapter " + nextChapterId);
}

void OfflineSession::SaveBacklog() {
  if (theatre.player.backlog && saves.GetSaveData())
    theatre.player.backlog->Save(saves.GetSaveData()->commandId);
}

// --- Rubies

int OfflineSession::GetPrice(const std::string& id) const {
  const auto price = story.prices.find(id);
  return price == story.prices.end() || settings.GetInt("bought." + id) > 0 ? 0 : price->second;
}

void OfflineSession::Buy(const std::string& id, const std::function<void()>& onBought) {
  const int price = GetPrice(id);
  const int rubies = settings.GetInt(Rubies, RubiesAtFirst);
  GameModalUI& modal = theatre.view->Modal();
  if (rubies < price) {
    modal.ShowMessage(theatre.texts.Get("game.notEnoughRubies"),
                      Text("game.notEnoughRubiesText", price, rubies), {});
    return;
  }
  modal.ShowYesNoModal("", Text("game.buyText", price, rubies),
                       [this, id, price, rubies, onBought] {
                         settings.SetInt(Rubies, rubies - price);
                         settings.SetInt("bought." + id, 1);
                         settings.Flush();
                         onBought();
                       },
                       {});
}

std::string OfflineSession::Text(const std::string& key, int first, int second) const {
  std::string text = theatre.texts.Get(key);
  for (const auto& [mark, number] : {std::pair{"{0}", first}, std::pair{"{1}", second}}) {
    if (const auto at = text.find(mark); at != text.npos) text.replace(at, 3, std::to_string(number));
  }
  return text;
}

}  // namespace Plotvane
