#include "app/ServerAccount.h"

#include <algorithm>

#include <nlohmann/json.hpp>

#include "api/DeviceInfo.h"
#include "base/Log.h"

namespace Plotvane {
namespace {

using Json = nlohmann::ordered_json;
constexpr int SaveSlot = 1;
/// Seconds that a reader waits before a covered screen. The client itself asks a silent server for minutes.
constexpr double Patience = 8;

Json ToJson(const std::optional<std::string>& text) {
  return text ? Json(*text) : Json();
}
Json ToJson(const std::map<std::string, std::string>& texts) {
  return texts;
}

void FromJson(const Json& json, std::optional<std::string>& text) {
  if (json.is_string()) text = json.get<std::string>();
}
void FromJson(const Json& json, std::map<std::string, std::string>& texts) {
  if (json.is_object()) texts = json.get<std::map<std::string, std::string>>();
}

std::string WriteSave(const SaveData& save) {
  Json json = Json::object();
  ForEachField<SaveData>(
      [&](const auto& field) { json[std::string(field.name)] = ToJson(save.*field.member); });
  return json.dump(-1, ' ', false, Json::error_handler_t::replace);
}

/// None when the text is no save.
std::optional<SaveData> ReadSave(const std::string& text) {
  try {
    const Json json = Json::parse(text);
    SaveData save;
    ForEachField<SaveData>(
        [&](const auto& field) { FromJson(json.at(std::string(field.name)), save.*field.member); });
    return save;
  } catch (const Json::exception&) {
    return {};
  }
}

Task<std::string> WaitInVain(Scheduler& scheduler) {
  co_await scheduler.Seconds(Patience);
  co_return "The server does not answer";
}

/// The first of those that share `done` runs it.
Task<> Tell(Task<std::string> call, std::shared_ptr<Shop::Result> done) {
  const std::string error = co_await call;
  if (const Shop::Result tell = std::exchange(*done, {})) tell(error);
}

}  // namespace

ServerAccount::~ServerAccount() {
  upload.Stop();
  for (Scheduler::Handle& call : calls) call.Stop();
}

void ServerAccount::Await(Task<std::string> call, Result done) {
  std::erase_if(calls, [](const Scheduler::Handle& call) { return call.IsDone(); });
  const auto shared = std::make_shared<Result>(std::move(done));
  calls.push_back(scheduler.Start(Tell(std::move(call), shared)));
  calls.push_back(scheduler.Start(Tell(WaitInVain(scheduler), shared)));
}

void ServerAccount::SignIn(const std::string& language, const std::optional<std::string>& episodeId,
                           Result done) {
  Await(LogIn(language, episodeId), std::move(done));
}

Task<std::string> ServerAccount::LogIn(std::string language, std::optional<std::string> episodeId) {
  const auto login = co_await client.Login({}, drama.package, {}, "0", DeviceInfo::GetDeviceName(),
                                           DeviceInfo::GetCountryCode());
  if (!login) co_return login.error().message;
  Keep(login->userStatus);
  dramaNumber = login->dramaInfo->drama_id;
  episodes = Records::Present(login->dramaInfo->episode_list);

  const auto languages = Records::Present(login->languageEntries);
  const auto chosen = std::ranges::find(languages, language, &Records::LanguageEntry::iso);
  if (chosen != languages.end()) {
    const auto set = co_await client.SetLanguage(chosen->id);
    if (!set) co_return set.error().message;
  }

  const auto progress = co_await client.LoadGameProgress(dramaNumber, EpisodeNumber(episodeId), 1, SaveSlot);
  if (!progress) co_return progress.error().message;
  Keep(progress->userStatus);
  products = Records::Present(progress->purchasedLocalProducts);
  for (const Records::ProgressRecord& record : Records::Present(progress->progressRecords)) {
    const bool isOurs =
        record.save_slot == SaveSlot && (chosen == languages.end() || record.language_id == chosen->id);
    // There is one for every episode; the counter goes on from one to the next.
    if (!isOurs || record.command_id < saveCounter) continue;
    saveCounter = record.command_id;
    storedSave = ReadSave(record.data.value_or(""));
  }
  co_return "";
}

void ServerAccount::Upload(const SaveData& save) {
  const auto place = drama.FindChapter(save.chapterId);
  if (!place) return;
  // One that is asked again later would take the place of this one.
  upload.Stop();
  upload = scheduler.Start(Send({.dramaId = dramaNumber,
                                 .episodeId = EpisodeNumber(save.episodeId),
                                 .storyId = static_cast<int>(place->episode) + 1,
                                 .chapterId = static_cast<int>(place->chapter) + 1,
                                 .commandId = ++saveCounter,
                                 .saveSlot = SaveSlot,
                                 .data = WriteSave(save)},
                                save.nickName));
}

Task<> ServerAccount::Send(ApiClient::ProgressPosition position, std::optional<std::string> nickname) {
  const auto reply = co_await client.SaveGameProgress(position, nickname, 1, 1);
  if (!reply) Log::Warning("The position was not kept on the server: " + reply.error().message);
}

int ServerAccount::Price(const std::string& id) const {
  const auto* product = Find(id);
  return product && product->purchased_num < 1 ? product->ruby_price : 0;
}

void ServerAccount::Buy(const std::string& id, Result done) {
  Await(Purchase(id), std::move(done));
}

Task<std::string> ServerAccount::Purchase(std::string id) {
  const auto* product = Find(id);
  if (!product) co_return "There is no " + id;
  if (isBuying) co_return "The last purchase is still on its way";
  isBuying = true;
  const int episode = product->episode_id;
  const auto reply = co_await client.RequestLocalPurchase(id, 1, dramaNumber, episode, product->chapter_id);
  if (!reply && reply.error().mayHaveHappened) co_await AskWhatIsOwned(episode);
  isBuying = false;
  if (!reply) co_return Price(id) == 0 ? "" : reply.error().message;
  Keep(reply->userStatus);
  products = Records::Present(reply->purchasedLocalProducts);
  co_return "";
}

/// After a purchase of which nobody knows whether it happened. The reader's place stays as it is.
Task<> ServerAccount::AskWhatIsOwned(int episode) {
  const auto progress = co_await client.LoadGameProgress(dramaNumber, episode, 1, SaveSlot);
  if (!progress) co_return;
  Keep(progress->userStatus);
  products = Records::Present(progress->purchasedLocalProducts);
}

void ServerAccount::Keep(const std::optional<Records::UserStatus>& status) {
  if (status) rubies = status->ruby;
}

const Records::PurchasedLocalProduct* ServerAccount::Find(const std::string& id) const {
  const auto found = std::ranges::find(products, id, &Records::PurchasedLocalProduct::product_key);
  return found == products.end() ? nullptr : &*found;
}

int ServerAccount::EpisodeNumber(const std::optional<std::string>& episodeId) const {
  const auto found = std::ranges::find(drama.episodes, episodeId, &Drama::DramaData::Episode::id);
  const auto index = static_cast<std::size_t>(found - drama.episodes.begin());
  if (index < episodes.size()) return episodes[index].episode_id;
  return episodes.empty() ? 0 : episodes.front().episode_id;
}

}  // namespace Plotvane
