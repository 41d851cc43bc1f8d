#include <algorithm>
#include <array>

#include "app/GameServiceTemplates.h"
#include "base/JsonRecords.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using BannerPlacement = GameService::BannerPlacement;

/// The server's ID of the Russian language. Players who use it get a link to VK instead of Facebook.
constexpr int RussianLanguageId = 6;
constexpr int MaxAdRewardAttempts = 5;

BannerPlacement ConvertPlacement(const std::string& name) {
  constexpr auto& names = GameService::PlacementNames;
  const auto found = std::ranges::find(names, name);
  if (found == names.end()) return BannerPlacement::Other;
  return static_cast<BannerPlacement>(found - names.begin());
}

/// Returns the symbol that stands for a prize. Some prizes have two: one of them is chosen at random. Returns
/// nothing if the player has won nothing.
std::optional<std::string> ChoosePrizeSymbol(int prize, Random& random) {
  constexpr std::array<std::array<const char*, 2>, 5> symbols{
      {{"cherry", "heart"}, {"lemon", "rabbit"}, {"Quorin", "Quorin"}, {"kun", "chan"}, {"seven", "seven"}}};
  if (prize < 1 || prize > static_cast<int>(symbols.size())) return {};
  return symbols[prize - 1][random.NextInt(0, 2)];
}

std::optional<std::string> NoneIfEmpty(const std::string& url) {
  return url.empty() ? std::nullopt : std::optional(url);
}

/// Returns `prefix` + `id`, or nothing if the id is empty.
std::optional<std::string> UrlWithId(const std::string& prefix, const std::string& id) {
  return id.empty() ? std::nullopt : std::optional(prefix + PercentEncode(id));
}

GameService::MinigameStartResult ConvertMinigameResult(const Records::MinigameResult& result,
                                                       std::optional<std::string> symbol) {
  return {.point = std::max(result.point, 0),
          .symbol = std::move(symbol),
          .ad = result.ad,
          .adNetwork = result.adnetwork.value_or(""),
          .isAvailable = result.is_available,
          .availableAt = result.available_at};
}

}  // namespace

LinkSettings LinkSettings::Load(const std::filesystem::path& file) {
  const auto settings = ReadJson<LinkSettings>(AsText(Files::Read(file).value_or(Bytes())));
  if (!settings) Log::Warning("Unable to read " + file.string() + ": links to web pages are missing");
  return settings.value_or(LinkSettings());
}

UrlBuilder& UrlBuilder::Add(const std::string& parameterName, const std::string& value) {
  // The page expects no "=" between a parameter's name and its value.
  text += "&" + parameterName + PercentEncode(value);
  return *this;
}

// Returns the server's banners, except for the one that advertises this application.
std::optional<std::vector<GameService::AdBanner>> GameService::GetAdBanners() const {
  if (!adBanners) return {};
  std::vector<AdBanner> banners;
  for (const Records::AdBanner& record : *adBanners) {
    if (record.package_name == packageName) continue;
    AdBanner& banner = banners.emplace_back();
    banner.url = record.url.value_or("");
    banner.image = record.image.value_or("");
    banner.packageName = record.package_name.value_or("");
    banner.weight = record.weight;
    const std::vector<std::string> placementNames = Records::NonNullElements(record.at);
    for (const std::string& name : placementNames) {
      const BannerPlacement placement = ConvertPlacement(name);
      if (placement != BannerPlacement::Other) banner.placements.push_back(placement);
    }
  }
  return banners;
}

// Returns the URL of the page that lists the publisher's other applications. Returns nothing if there is no
// such page in the current language. The URL is stored with the translations.
std::optional<std::string> GameService::GetOtherAppsUrl() const {
  const char* const textKey = IsStoryForMaleAudience() ? "APP_LIST_MALE_URL" : "APP_LIST_FEMALE_URL";
  if (!texts || !texts->data.contains(textKey)) return {};
  UrlBuilder url(texts->data.at(textKey));
  url.Add("appname", packageName).Add("userid", status.userId);
  if (const Records::LanguageEntry* entry = CurrentLanguage()) url.Add("lang", std::to_string(entry->id));
  return url.ToString();
}

// Returns the links to the publisher's pages for the audience of this story.
GameService::SocialUrls GameService::GetSocialUrls() const {
  const LinkSettings::Audience& audience = IsStoryForMaleAudience() ? links.male : links.female;
  const Records::LanguageEntry* const entry = CurrentLanguage();
  SocialUrls urls;

  urls.appListUrl = GetOtherAppsUrl();
  urls.facebookUrl = NoneIfEmpty(audience.facebookUrl);
  urls.facebookAppUrl = UrlWithId("fb://page/", audience.facebookPageId);
  urls.instagramUrl = NoneIfEmpty(audience.instagramUrl);
  urls.twitterUrl = NoneIfEmpty(audience.twitterUrl);
  // For the female audience, Instagram and Twitter open in the browser instead of in their own applications.
  if (IsStoryForMaleAudience()) {
    urls.instagramAppUrl = UrlWithId("instagram://user?username=", audience.instagramAccount);
    urls.twitterAppUrl = UrlWithId("twitter:///user?screen_name=", audience.twitterAccount);
  }
  const bool isRussian = entry && entry->id == RussianLanguageId;
  if (isRussian) urls.vkUrl = NoneIfEmpty(links.vkUrl);
  urls.mainSocialUrl = isRussian ? urls.vkUrl : urls.facebookUrl;
  if (!links.storeUrl.empty()) urls.storeUrl = UrlWithId(links.storeUrl + "?id=", packageName);
  return urls;
}

// --- Rewards in points

// Sends a request that rewards the player with points. If no valid response arrives and the player hasn't
// received any points, sends it again, up to `maxAttempts` times in total. Returns the server's response and
// the number of points received. `status` then contains the new balances.
template <class Response>
Task<Result<GameService::Reward<Response>>> GameService::RequestReward(
    std::function<Task<Result<Response>>()> sendRequest, int maxAttempts) {
  // Stays empty if the response is lost, even if the player has received the reward.
  std::optional<Response> receivedResponse;
  const Payments::RequestSender sendAndStoreResponse = [&] {
    return SendRequestAndUpdateAccount(sendRequest(), receivedResponse);
  };
  const Result<int> points = co_await payments.RequestRewardPoints(sendAndStoreResponse, maxAttempts);
  if (!points) co_return tl::unexpected(points.error());
  co_return Reward<Response>{.response = std::move(receivedResponse), .points = *points};
}

// Requests the reward for watching a video ad.
Task<Result<GameService::VideoBonus>> GameService::RequestVideoBonus() {
  const std::function sendRequest = [this] { return api.RequestVideoBonus(); };
  const auto reward = co_await RequestReward(sendRequest, MaxAdRewardAttempts);
  if (!reward) co_return tl::unexpected(reward.error());
  const bool isGranted = reward->response ? reward->response->hasBonus : reward->points > 0;
  co_return VideoBonus{.granted = isGranted, .status = status};
}

// Plays a round of the mini-game. The server decides what the player wins.
Task<Result<GameService::MinigameRound>> GameService::RequestMinigameStart() {
  constexpr int MaxAttempts = 1;
  const std::function sendRequest = [this] { return api.RequestMinigameStart(); };
  const auto reward = co_await RequestReward(sendRequest, MaxAttempts);
  if (!reward) co_return tl::unexpected(reward.error());
  if (reward->response) {
    const auto result = reward->response->minigameResult.value_or(Records::MinigameResult());
    const auto symbol = ChoosePrizeSymbol(result.prize, random);
    co_return MinigameRound{ConvertMinigameResult(result, symbol), status};
  }
  // The response was lost, but the balance shows how many points the player has won. It isn't known when the
  // next round can start: let the player try at once.
  co_return MinigameRound{{.point = reward->points, .isAvailable = true}, status};
}

// Requests the additional points for watching a video ad after a round of the mini-game.
Task<Result<GameService::UserStatus>> GameService::RequestMinigameAdBonus() {
  const std::function sendRequest = [this] { return api.RequestMinigameAdBonus(); };
  const auto reward = co_await RequestReward(sendRequest, MaxAdRewardAttempts);
  if (!reward) co_return tl::unexpected(reward.error());
  co_return status;
}

}  // namespace Plotvane
