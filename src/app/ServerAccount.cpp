#include "app/ServerAccount.h"

#include <algorithm>

#include <nlohmann/json.hpp>

#include "api/DeviceInfo.h"
#include "base/Log.h"

namespace Plotvane {
namespace {

using Json = nlohmann::ordered_json;
constexpr int SaveSlot = 1;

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

Task<> Tell(Task<ServerAccount::SignedIn> signIn, std::function<void(ServerAccount::SignedIn)> done) {
  done(co_await signIn);
}

}  // namespace

ServerAccount::~ServerAccount() {
  for (Scheduler::Handle& call : calls) call.Stop();
}

void ServerAccount::SignIn(const std::string& language, const std::optional<std::string>& episodeId,
                           std::function<void(SignedIn)> done) {
  calls.push_back(scheduler.Start(Tell(LogIn(language, episodeId), std::move(done))));
}

Task<ServerAccount::SignedIn> ServerAccount::LogIn(std::string language,
                                                   std::optional<std::string> episodeId) {
  const auto login = co_await client.Login({}, drama.package, {}, "0", DeviceInfo::GetDeviceName(),
                                           DeviceInfo::GetCountryCode());
  if (!login) co_return SignedIn{login.failure, {}};
  Keep(login->userStatus);
  dramaNumber = login->dramaInfo->drama_id;
  episodes = Records::Present(login->dramaInfo->episode_list);

  const auto languages = Records::Present(login->languageEntries);
  const auto chosen = std::ranges::find(languages, language, &Records::LanguageEntry::iso);
  if (chosen != languages.end()) {
    const auto set = co_await client.SetLanguage(chosen->id);
    if (!set) co_return SignedIn{set.failure, {}};
  }

  const int episode = EpisodeNumber(episodeId);
  const auto progress = co_await client.LoadGameProgress(dramaNumber, episode, 1, SaveSlot);
  if (!progress) co_return SignedIn{progress.failure, {}};
  Keep(progress->userStatus);
  products = Records::Present(progress->purchasedLocalProducts);
  SignedIn result;
  for (const Records::ProgressRecord& record : Records::Present(progress->progressRecords)) {
    const bool isOurs = record.episode_id == episode && record.save_slot == SaveSlot &&
                        (chosen == languages.end() || record.language_id == chosen->id);
    if (!isOurs) continue;
    saveCounter = record.command_id;
    result.save = ReadSave(record.data.value_or(""));
  }
  co_return result;
}

void ServerAccount::Upload(const SaveData& save) {
  int story = 0, chapter = 0;
  for (std::size_t e = 0; e < drama.episodes.size(); ++e) {
    const auto& chapters = drama.episodes[e].chapters;
    const auto found = std::ranges::find(chapters, save.chapterId, &Drama::DramaData::Chapter::id);
    if (found == chapters.end()) continue;
    story = static_cast<int>(e) + 1;
    chapter = static_cast<int>(found - chapters.begin()) + 1;
    break;
  }
  std::erase_if(calls, [](const Scheduler::Handle& call) { return call.IsDone(); });
  calls.push_back(scheduler.Start(Send({.dramaId = dramaNumber,
                                        .episodeId = EpisodeNumber(save.episodeId),
                                        .storyId = story,
                                        .chapterId = chapter,
                                        .commandId = ++saveCounter,
                                        .saveSlot = SaveSlot,
                                        .data = WriteSave(save)},
                                       save.nickName)));
}

Task<> ServerAccount::Send(ApiClient::ProgressPosition position, std::optional<std::string> nickname) {
  const auto reply = co_await client.SaveGameProgress(position, nickname, 1, 1);
  if (!reply) Log::Warning("The position was not kept on the server: " + reply.failure);
}

int ServerAccount::Price(const std::string& id) const {
  const auto* product = Find(id);
  return product && product->purchased_num < 1 ? product->ruby_price : 0;
}

void ServerAccount::Buy(const std::string& id, Result done) {
  calls.push_back(scheduler.Start(Purchase(id, std::move(done))));
}

Task<> ServerAccount::Purchase(std::string id, Result done) {
  const auto* product = Find(id);
  if (!product) co_return done("There is no " + id);
  const auto reply =
      co_await client.RequestLocalPurchase(id, 1, dramaNumber, product->episode_id, product->chapter_id);
  if (reply) {
    Keep(reply->userStatus);
    products = Records::Present(reply->purchasedLocalProducts);
  }
  done(reply ? "" : reply.failure);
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
