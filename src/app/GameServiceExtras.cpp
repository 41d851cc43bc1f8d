#include <algorithm>
#include <array>

#include "app/GameServiceCalls.h"
#include "base/JsonRecords.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using BannerPlacement = GameService::BannerPlacement;

/// The reader of Russian gets a page in another network.
constexpr int RussianLanguageId = 6;
/// How often the reward for a watched film is asked for.
constexpr int RewardTries = 5;

BannerPlacement ConvertPlacement(const std::string& text) {
  constexpr auto& names = GameService::PlacementNames;
  return static_cast<BannerPlacement>(std::ranges::find(names, text) - names.begin());
}

/// Which picture stands for a prize. Some have two.
std::optional<std::string> ConvertPrize(int prize, Random& random) {
  constexpr std::array<std::array<const char*, 2>, 5> symbols{
      {{"cherry", "heart"}, {"lemon", "rabbit"}, {"Quorin", "Quorin"}, {"kun", "chan"}, {"seven", "seven"}}};
  if (prize < 1 || prize > static_cast<int>(symbols.size())) return {};
  return symbols[prize - 1][random.Below(0, 2)];
}

std::optional<std::string> IfAny(const std::string& address) {
  return address.empty() ? std::nullopt : std::optional(address);
}
/// None when nobody's page is meant.
std::optional<std::string> PageOf(const std::string& link, const std::string& account) {
  return account.empty() ? std::nullopt : std::optional(link + PercentEncode(account));
}

}  // namespace

LinkSettings LinkSettings::Load(const std::filesystem::path& file) {
  const auto settings = ReadJson<LinkSettings>(AsText(Files::Read(file).value_or(Bytes())));
  if (!settings) Log::Warning("No links: " + file.string() + " can't be read");
  return settings.value_or(LinkSettings());
}

UrlBuilder& UrlBuilder::Add(const std::string& key, const std::optional<std::string>& value) {
  if (value) text += "&" + key + PercentEncode(*value);
  return *this;
}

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
    for (const std::string& text : Records::Present(record.at)) {
      const BannerPlacement placement = ConvertPlacement(text);
      if (placement != BannerPlacement::Other) banner.placements.push_back(placement);
    }
  }
  return banners;
}

GameService::SocialUrls GameService::GetSocialUrls() const {
  const bool isMale = dramaSex == Records::DramaInfoKind::Male;
  const LinkSettings::Audience& audience = isMale ? links.male : links.female;
  const Records::LanguageEntry* const entry = CurrentLanguage();
  SocialUrls urls;

  const char* const listKey = isMale ? "APP_LIST_MALE_URL" : "APP_LIST_FEMALE_URL";
  if (texts && texts->data.contains(listKey)) {
    urls.appListUrl = UrlBuilder(texts->data.at(listKey))
                          .Add("appname", packageName)
                          .Add("userid", status.userId)
                          .Add("lang", entry ? std::optional(std::to_string(entry->id)) : std::nullopt)
                          .ToString();
  }
  urls.facebookUrl = IfAny(audience.facebookUrl);
  urls.facebookAppUrl = PageOf("fb://page/", audience.facebookPageId);
  urls.instagramUrl = IfAny(audience.instagramUrl);
  urls.twitterUrl = IfAny(audience.twitterUrl);
  if (isMale) {
    urls.instagramAppUrl = PageOf("instagram://user?username=", audience.instagramAccount);
    urls.twitterAppUrl = PageOf("twitter:///user?screen_name=", audience.twitterAccount);
  }
  const bool isRussian = entry && entry->id == RussianLanguageId;
  if (isRussian) urls.vkUrl = IfAny(links.vkUrl);
  urls.mainSocialUrl = isRussian ? urls.vkUrl : urls.facebookUrl;
  if (!links.storeUrl.empty()) urls.storeUrl = PageOf(links.storeUrl + "?id=", packageName);
  return urls;
}

// --- What pays points

Task<Result<GameService::VideoBonus>> GameService::RequestVideoBonus() {
  std::optional<Records::VideoBonusResponse> answer;
  const Payments::Call ask = [this, &answer] { return Take(api.RequestVideoBonus(), &answer); };
  const Result<int> earned = co_await payments.Earn(ask, RewardTries);
  if (!earned) co_return tl::unexpected(earned.error());
  co_return VideoBonus{.granted = answer ? answer->hasBonus : *earned > 0, .status = status};
}

Task<Result<GameService::MinigameRound>> GameService::RequestMinigameStart() {
  std::optional<Records::MinigameStartResponse> answer;
  const Payments::Call play = [this, &answer] { return Take(api.RequestMinigameStart(), &answer); };
  const Result<int> earned = co_await payments.Earn(play, 1);
  if (!earned) co_return tl::unexpected(earned.error());
  // Without the answer only the prize is known.
  if (!answer) co_return MinigameRound{{.point = *earned, .isAvailable = true}, status};
  const Records::MinigameResult played = answer->minigameResult.value_or(Records::MinigameResult());
  MinigameStartResult result{.point = std::max(played.point, 0),
                             .symbol = ConvertPrize(played.prize, random),
                             .ad = played.ad,
                             .adNetwork = played.adnetwork.value_or(""),
                             .isAvailable = played.is_available,
                             .availableAt = played.available_at};
  co_return MinigameRound{std::move(result), status};
}

Task<Result<GameService::UserStatus>> GameService::RequestMinigameAdBonus() {
  const Payments::Call ask = [this] { return Take(api.RequestMinigameAdBonus()); };
  const Result<int> earned = co_await payments.Earn(ask, RewardTries);
  if (!earned) co_return tl::unexpected(earned.error());
  co_return status;
}

}  // namespace Plotvane
