#include "api/ApiClient.h"

#include <algorithm>

#include "base/Log.h"
#include "base/Utf.h"
#include "records/Codec.h"

namespace Plotvane {

using namespace Records;

namespace {

constexpr int AppTypeNumber = 1;
constexpr const char* OsType = "2";

// Aliases for commands that are named after their codes in the server's protocol.
using StartChapterCommand = Command050008;
using RestartChapterCommand = Command050009;
using NicknameListCommand = Command050014;

void LogErrorIfMissing(const std::string& headerName, const OptionalText& value) {
  if (!value) Log::Error("Header " + headerName + " is required, but has no value");
}

/// Waits for the response. Fails with the message `error` if the response is incomplete.
template <class Response>
Task<Result<Response>> RequireComplete(Task<Result<Response>> request, bool (*isComplete)(const Response&),
                                       const char* error) {
  Result<Response> response = co_await request;
  if (response && !isComplete(*response)) {
    response = tl::unexpected<Failure>({.message = error, .mayHaveBeenProcessed = true});
  }
  co_return response;
}

tl::unexpected<Failure> InvalidResponse(const std::string& error) {
  return tl::unexpected<Failure>(
      {.message = "Error: unable to decode server response: " + error, .mayHaveBeenProcessed = true});
}

template <class Response>
Result<Response> DecodeResponse(ByteView body, RetryPolicy retryPolicy) {
  std::string error;
  std::optional<Response> response = Decode<Response>(body, error);
  if (!response) return InvalidResponse(error);
  if constexpr (requires { response->userStatus; }) {
    // Requests with this policy can change the balance, so their responses must contain the new balance.
    const bool canChangeBalance = retryPolicy == RetryPolicy::OnlyIfUnsent;
    if (canChangeBalance && !response->userStatus) return InvalidResponse("the user's status is missing");
  }
  return std::move(*response);
}

}  // namespace

ApiClient::ApiClient(Scheduler& scheduler, HttpClient& http, ApiSettings settings, Identity identity,
                     IAnalyticsSink* analyticsSink, ServerClock* clock)
    : scheduler(scheduler),
      transport(scheduler, http, std::move(settings), identity.username, identity.password, AppTypeNumber,
                clock),
      appVersion(std::move(identity.appVersion)),
      analyticsSink(analyticsSink) {}

ApiClient::~ApiClient() {
  for (Scheduler::Handle& report : reports) report.Stop();
}

template <class Response, class Request>
Task<Result<Response>> ApiClient::SendRequest(std::vector<HttpHeader> headers, Request request,
                                              RetryPolicy retryPolicy) {
  return SendAndDecode<Response>(
      {.headers = std::move(headers), .request = Encode(request), .retryPolicy = retryPolicy});
}

template <class Response, class Request>
Task<Result<Response>> ApiClient::SendRequest(Request request, RetryPolicy retryPolicy) {
  return SendRequest<Response>(/*headers=*/{}, std::move(request), retryPolicy);
}

/// Sends a request, and adds the queued analytics records to it.
template <class Response, class Request>
Task<Result<Response>> ApiClient::SendRequestAndPendingAnalytics(std::vector<HttpHeader> headers,
                                                                 Request request) {
  const bool hasAnalytics = analyticsSink && analyticsSink->HasPendingAnalytics();
  // If another request is already sending the records, send this one without them. Otherwise, the server
  // would receive them twice.
  const AsyncMutex::Guard analyticsLock = hasAnalytics ? analyticsMutex.TryLock() : nullptr;
  const bool sendsAnalytics = analyticsLock != nullptr;
  if (sendsAnalytics) {
    headers.push_back({"X-analytics", "1"});
    request.analyticsCommand = AnalyticsCommand{.json = analyticsSink->TakePendingAnalytics()};
  }
  Result<Response> response = co_await SendRequest<Response>(std::move(headers), std::move(request));
  if (sendsAnalytics && response) RemoveAcknowledgedAnalytics(*response);
  co_return response;
}

/// Removes the records that the server has acknowledged from the queue. If this type of response doesn't
/// list them, they are sent again later.
template <class Response>
void ApiClient::RemoveAcknowledgedAnalytics(const Response& response) const {
  if constexpr (requires { response.analyticsAnswers; })
    analyticsSink->Remove(NonNullElements(response.analyticsAnswers));
}

/// Sends an encoded request and decodes the response.
template <class Response>
Task<Result<Response>> ApiClient::SendAndDecode(Call call) {
  const ApiTransport::Outcome outcome = co_await SendWithValidToken(call);
  if (outcome.status != ApiStatus::Ok) co_return tl::unexpected(HandleFailure(outcome, call));
  Result<Response> response = DecodeResponse<Response>(outcome.response.body, call.retryPolicy);
  if (response) DisableAnalyticsIfServerRejectsThem(outcome.response);
  co_return response;
}

void ApiClient::DisableAnalyticsIfServerRejectsThem(const HttpResponse& response) const {
  const bool isRejected = response.Header("X-analytics") == "0";
  if (analyticsSink && isRejected) analyticsSink->DisableAnalytics();
}

/// Sends the request. Retries it once with a new access token if the server rejects the current one.
Task<ApiTransport::Outcome> ApiClient::SendWithValidToken(const Call& call) {
  ApiTransport::Outcome outcome =
      co_await transport.SendRequest(call.headers, call.request, call.retryPolicy);
  const bool isTokenRejected = outcome.status == ApiStatus::AuthFailed && outcome.HasResponse();
  if (!isTokenRejected) co_return outcome;
  // The server hasn't processed the request, so even a payment can be sent again. `transport` first requests
  // a new token.
  co_return co_await transport.SendRequest(call.headers, call.request, call.retryPolicy);
}

/// Handles a failed request. Informs the player if the server is under maintenance or requires a newer
/// version of the game. Sends an error report if the server has answered with `ApiStatus::Error`. Returns the
/// failure for the caller of the request.
Failure ApiClient::HandleFailure(const ApiTransport::Outcome& outcome, const Call& call) {
  if (outcome.status == ApiStatus::Maintenance && maintenanceHandler) {
    CallMaintenanceHandler(outcome.response);
    return {.message = outcome.message, .wasShownToPlayer = true};
  }
  if (outcome.status == ApiStatus::ForceUpdate && forceUpdateHandler) {
    forceUpdateHandler();
    return {.message = outcome.message, .wasShownToPlayer = true};
  }

  // Don't report failed error reports: this could continue endlessly.
  const bool isReport = std::any_of(call.headers.begin(), call.headers.end(),
                                    [](const HttpHeader& header) { return header.name == "X-report"; });
  if (outcome.status == ApiStatus::Error && !isReport) ReportError(call.request, outcome.message);
  return {.message = outcome.message, .mayHaveBeenProcessed = outcome.mayHaveBeenProcessed};
}

void ApiClient::CallMaintenanceHandler(const HttpResponse& response) const {
  const std::optional<int> endUnixTime = ToInt(response.Header("X-MaintenanceTill").value_or(""));
  if (endUnixTime) {
    maintenanceHandler(*endUnixTime, response.Header("X-MaintenanceFb"), response.Header("X-MaintenanceVk"));
  } else {
    maintenanceHandler(0, {}, {});
  }
}

void ApiClient::ReportError(const Bytes& request, const std::string& error) {
  const std::string requestText = MessagePack::ToJson(request);
  Log::Error("Request error: " + error + "\nwith request:\n" + requestText);
  std::erase_if(reports, [](const Scheduler::Handle& report) { return report.IsDone(); });
  reports.push_back(scheduler.Start(SendErrorReportAndIgnoreResult(requestText, error)));
}

Task<> ApiClient::SendErrorReportAndIgnoreResult(std::string failedRequest, std::string error) {
  co_await SendErrorReport(std::move(failedRequest), std::move(error));
}

// --- Requests. The server expects specific headers for some of them, and most numbers as decimal strings.

/// Logs the player in and requests all data that the application needs when it starts.
Task<Result<LoginResponse>> ApiClient::Login(OptionalText accountId, std::string packageName,
                                             OptionalText referrer, std::string constantsVersion,
                                             OptionalText deviceName, OptionalText countryCode) {
  LogErrorIfMissing("X-countryCode", countryCode);
  LogErrorIfMissing("X-deviceName", deviceName);
  auto response = SendRequestAndPendingAnalytics<LoginResponse>(
      {{"X-versionCheck", "1"},
       {"X-appVersion", appVersion},
       {"X-osType", OsType},
       {"X-countryCode", countryCode.value_or("")},
       {"X-deviceName", deviceName.value_or("")},
       {"X-referrer", referrer.value_or("")},
       {"X-appType", std::to_string(AppTypeNumber)},
       {"X-packagename", packageName}},
      LoginRequest{.loginCommand = LoginCommand{.account_id = accountId},
                   .dramaByPackageCommand = DramaByPackageCommand{.package_name = packageName},
                   .constantsCommand = ConstantsCommand{.version = constantsVersion},
                   .languageListCommand = LanguageListCommand{.app_type_id = std::to_string(AppTypeNumber)},
                   .newsCommand = NewsCommand{.package_name = packageName}});
  const auto hasStory = [](const LoginResponse& login) { return login.dramaInfo.has_value(); };
  return RequireComplete<LoginResponse>(std::move(response), hasStory,
                                        "Error: the server has no story for this application");
}

Task<Result<UserStatusResponse>> ApiClient::GetUserStatus() {
  return SendRequestAndPendingAnalytics<UserStatusResponse>(/*headers=*/{}, UserStatusRequest{});
}

/// Tells the server which chapter the player starts, and loads the player's saves, purchases and nicknames in
/// the story.
Task<Result<LoadGameProgressResponse>> ApiClient::LoadGameProgress(int dramaId, int episodeId, int chapterId,
                                                                   int saveSlot, RetryPolicy retryPolicy) {
  const std::string drama = std::to_string(dramaId);
  const StartChapterCommand startChapter{.drama_id = drama,
                                         .episode_id = std::to_string(episodeId),
                                         .chapter_id = std::to_string(chapterId),
                                         .save_slot = std::to_string(saveSlot)};
  return SendRequest<LoadGameProgressResponse>(
      {{"X-appVersion", appVersion}, {"X-osType", OsType}, {"X-referrer", ""}, {"X-versionCheck", "1"}},
      LoadGameProgressRequest{
          // `command050008` and `command050014` are named after their codes in the server's protocol.
          .command050008 = startChapter,
          // Episode 0 requests the products of all episodes.
          .localProductsCommand = LocalProductsCommand{.drama_id = drama, .episode_id = "0"},
          .progressListCommand = ProgressListCommand{drama},
          .command050014 = NicknameListCommand{drama}},
      retryPolicy);
}

namespace {

SaveProgressCommand CreateSaveCommand(const ApiClient::ProgressPosition& position) {
  return {.drama_id = std::to_string(position.dramaId),
          .episode_id = std::to_string(position.episodeId),
          .story_id = std::to_string(position.storyId),
          .chapter_id = std::to_string(position.chapterId),
          .command_id = std::to_string(position.commandId),
          .point = std::to_string(position.chapterId - 1),
          .save_slot = std::to_string(position.saveSlot),
          .data = position.data};
}

}  // namespace

/// Uploads a save, together with the player's nickname in the story and the volume settings.
Task<Result<SaveGameProgressResponse>> ApiClient::SaveGameProgress(ProgressPosition position,
                                                                   OptionalText nickname, float systemVolume,
                                                                   float appVolume) {
  const SaveProgressCommand save = CreateSaveCommand(position);
  // The header "X-ignoreError" is only for the server. This client handles errors as usual.
  return SendRequest<SaveGameProgressResponse>(
      {{"X-ignoreError", "1"}},
      SaveGameProgressRequest{
          .saveProgressCommand = save,
          .nicknameCommand = NicknameCommand{.drama_id = save.drama_id, .nickname = nickname},
          .volumeSettingsCommand = VolumeSettingsCommand{.drama_id = save.drama_id,
                                                         .episode_id = save.episode_id,
                                                         .chapter_id = save.chapter_id,
                                                         .systemvol = FormatFloat(systemVolume),
                                                         .appvol = FormatFloat(appVolume)}});
}

Task<Result<EndChapterResponse>> ApiClient::EndChapter(ProgressPosition position) {
  const SaveProgressCommand save = CreateSaveCommand(position);
  return SendRequest<EndChapterResponse>(EndChapterRequest{
      .endChapterCommand = EndChapterCommand{save.drama_id, save.episode_id, save.chapter_id},
      .saveProgressCommand = save});
}

/// Restarts a chapter. This can cost a ticket, so the request isn't retried if the server may have processed
/// it.
Task<Result<RestartChapterResponse>> ApiClient::RestartChapter(int dramaId, int episodeId, int chapterId,
                                                               int saveSlot) {
  const std::string drama = std::to_string(dramaId);
  return SendRequest<RestartChapterResponse>(
      Request050009{
          .command050009 = RestartChapterCommand{drama, std::to_string(episodeId), std::to_string(chapterId),
                                                 std::to_string(saveSlot)},
          .progressListCommand = ProgressListCommand{drama},
          .command050014 = NicknameListCommand{drama}},
      RetryPolicy::OnlyIfUnsent);
}

/// Tells the server that the player continues in another chapter. The response contains the saves in the new
/// chapter's episode.
Task<Result<JumpToChapterResponse>> ApiClient::JumpToChapter(int dramaId, int episodeId, int chapterId,
                                                             int saveSlot) {
  const std::string drama = std::to_string(dramaId), episode = std::to_string(episodeId);
  return SendRequest<JumpToChapterResponse>(
      {{"X-appVersion", appVersion}, {"X-osType", OsType}, {"X-versionCheck", "1"}},
      JumpToChapterRequest{
          .jumpToChapterCommand =
              JumpToChapterCommand{drama, episode, std::to_string(chapterId), std::to_string(saveSlot)},
          .episodeProgressListCommand = EpisodeProgressListCommand{drama, episode},
          .command050014 = NicknameListCommand{drama}});
}

Task<Result<ResetGameProgressResponse>> ApiClient::ResetGameProgress(int dramaId, int episodeId,
                                                                     int saveSlot) {
  return SendRequest<ResetGameProgressResponse>(ResetGameProgressRequest{ResetGameProgressCommand{
      std::to_string(dramaId), std::to_string(episodeId), std::to_string(saveSlot)}});
}

/// Buys `productCount` units of a product within a story, such as a premium option.
Task<Result<LocalPurchaseResponse>> ApiClient::RequestLocalPurchase(std::string productKey, int productCount,
                                                                    int dramaId, int episodeId,
                                                                    int chapterId) {
  const std::string drama = std::to_string(dramaId), episode = std::to_string(episodeId);
  auto response = SendRequest<LocalPurchaseResponse>(
      LocalPurchaseRequest{
          .localPurchaseCommand = LocalPurchaseCommand{.product_key = productKey,
                                                       .drama_id = drama,
                                                       .episode_id = episode,
                                                       .chapter_id = std::to_string(chapterId),
                                                       .product_num = std::to_string(productCount)},
          // Also requests all products of the episode, including those that the player hasn't bought.
          .localProductsCommand = LocalProductsCommand{drama, episode}},
      RetryPolicy::OnlyIfUnsent);
  // A complete response contains at least the product that was just bought.
  const auto hasProducts = [](const LocalPurchaseResponse& purchase) {
    return purchase.purchasedLocalProducts && !purchase.purchasedLocalProducts->empty();
  };
  return RequireComplete<LocalPurchaseResponse>(std::move(response), hasProducts,
                                                "Error: the response lacks the purchased product");
}

/// Exchanges one currency for another, for example 10 rubies for 1 ticket. The player receives `amount` and
/// pays `cost`.
Task<Result<ExchangeResponse>> ApiClient::RequestExchange(int assetId, int amount, int costCurrencyId,
                                                          int cost) {
  return SendRequest<ExchangeResponse>(
      ExchangeRequest{.exchangeCommand =
                          ExchangeCommand{.asset_id = std::to_string(assetId),
                                          .asset_num = std::to_string(amount),
                                          .exchange_asset_group_id = std::to_string(costCurrencyId),
                                          .exchange_asset_num = std::to_string(cost)}},
      RetryPolicy::OnlyIfUnsent);
}

Task<Result<TicketRefillResponse>> ApiClient::RequestTicketRefill() {
  return SendRequest<TicketRefillResponse>(Request050011{});
}

Task<Result<VideoBonusResponse>> ApiClient::RequestVideoBonus() {
  return SendRequest<VideoBonusResponse>(VideoBonusRequest{}, RetryPolicy::OnlyIfUnsent);
}

Task<Result<MinigameStartResponse>> ApiClient::RequestMinigameStart() {
  auto response = SendRequest<MinigameStartResponse>(MinigameStartRequest{}, RetryPolicy::OnlyIfUnsent);
  const auto hasResult = [](const MinigameStartResponse& game) { return game.minigameResult.has_value(); };
  return RequireComplete<MinigameStartResponse>(std::move(response), hasResult,
                                                "Error: the response lacks the result of the minigame");
}

Task<Result<MinigameAdBonusResponse>> ApiClient::RequestMinigameAdBonus() {
  return SendRequest<MinigameAdBonusResponse>(MinigameAdBonusRequest{}, RetryPolicy::OnlyIfUnsent);
}

Task<Result<LanguageListResponse>> ApiClient::DownloadLanguageList(std::string packageName) {
  return SendRequest<LanguageListResponse>(
      {{"X-versionCheck", "1"}, {"X-appType", std::to_string(AppTypeNumber)}, {"X-packagename", packageName}},
      LanguageListRequest{LanguageListCommand{std::to_string(AppTypeNumber)}});
}

Task<Result<I18nResponse>> ApiClient::DownloadI18N(int languageId) {
  return SendRequest<I18nResponse>(I18nRequest{I18nCommand{std::to_string(languageId)}});
}

Task<Result<SetLanguageResponse>> ApiClient::SetLanguage(int languageId) {
  return SendRequest<SetLanguageResponse>(
      {{"X-appType", std::to_string(AppTypeNumber)}},
      SetLanguageRequest{.setLanguageCommand = SetLanguageCommand{std::to_string(languageId)}});
}

Task<Result<ResourcesListResponse>> ApiClient::DownloadResourcesList(int dramaId, std::string packageName,
                                                                     std::vector<std::string> hashList) {
  return SendRequest<ResourcesListResponse>(
      {{"X-ignoreError", "1"}},
      ResourcesListRequest{
          ResourcesListCommand{.drama_id = dramaId,
                               .package_name = packageName,
                               .hash_list = std::vector<OptionalText>(hashList.begin(), hashList.end())}});
}

Task<Result<ErrorReportResponse>> ApiClient::SendErrorReport(std::string failedRequest, std::string error) {
  return SendRequest<ErrorReportResponse>({{"X-ignoreError", "1"}, {"X-report", "1"}},
                                          ErrorReportRequest{ErrorReportCommand{failedRequest, error}});
}

/// Starts a chapter with the server's command 050008, and requests the player's saves in the story. The game
/// uses `LoadGameProgress` instead, which also requests the purchases.
Task<Result<Response050008>> ApiClient::Send050008(int dramaId, int episodeId, int chapterId, int saveSlot,
                                                   RetryPolicy retryPolicy) {
  const std::string drama = std::to_string(dramaId);
  return SendRequest<Response050008>(
      {{"X-appVersion", appVersion}, {"X-osType", OsType}, {"X-versionCheck", "1"}},
      Request050008{.command050008 = StartChapterCommand{drama, std::to_string(episodeId),
                                                         std::to_string(chapterId), std::to_string(saveSlot)},
                    .progressListCommand = ProgressListCommand{drama},
                    .command050014 = NicknameListCommand{drama}},
      retryPolicy);
}

Task<Result<DramaDataResponse>> ApiClient::GetDramaData(int dramaId) {
  return SendRequest<DramaDataResponse>(DramaDataRequest{DramaDataCommand{std::to_string(dramaId)}});
}

Task<Result<DramaManifestResponse>> ApiClient::GetDramaManifest(int dramaId, int serialNumber) {
  return SendRequest<DramaManifestResponse>(
      DramaManifestRequest{DramaManifestCommand{std::to_string(dramaId), std::to_string(serialNumber)}});
}

Task<Result<DramaSearchResponse>> ApiClient::SearchDramas(std::string keyword) {
  return SendRequest<DramaSearchResponse>(DramaSearchRequest{DramaSearchCommand{keyword}});
}

Task<Result<AppUrlResponse>> ApiClient::GetAppUrl(std::string packageName) {
  return SendRequest<AppUrlResponse>(AppUrlRequest{AppUrlCommand{packageName}});
}

Task<Result<ShopProductsResponse>> ApiClient::GetShopProducts() {
  return SendRequest<ShopProductsResponse>(ShopProductsRequest{});
}

Task<Result<LogReportResponse>> ApiClient::SendLogReport(std::string message, std::string logType,
                                                         std::string stackTrace) {
  return SendRequest<LogReportResponse>({{"X-ignoreError", "1"}, {"X-report", "1"}},
                                        LogReportRequest{LogReportCommand{message, logType, stackTrace}});
}

namespace {

bool HasField(const Pairs<OptionalText>& fields, const std::string& name) {
  return std::ranges::find(fields, name, &Pairs<OptionalText>::value_type::first) != fields.end();
}

}  // namespace

/// Sends a free-form report about a chapter: a description and any number of named values. The server calls
/// such a report a generic command.
Task<Result<GenericCommandResponse>> ApiClient::SendGenericCommand(int dramaId, int episodeId, int chapterId,
                                                                   std::string description,
                                                                   Pairs<int> values) {
  GenericCommandRequest request;  // already contains the command's code
  Pairs<OptionalText>& fields = *request.command;
  fields.emplace_back("drama_id", std::to_string(dramaId));
  fields.emplace_back("episode_id", std::to_string(episodeId));
  fields.emplace_back("chapter_id", std::to_string(chapterId));
  fields.emplace_back("desc", std::move(description));
  for (const auto& [name, value] : values) {
    // A command can contain each name only once: skip the value if its name is already used.
    if (!HasField(fields, name)) fields.emplace_back(name, std::to_string(value));
  }
  return SendRequest<GenericCommandResponse>(std::move(request));
}

Task<Result<Response012001>> ApiClient::Send012001() {
  return SendRequest<Response012001>(Request012001{});
}

Task<Result<Response012002>> ApiClient::Send012002() {
  return SendRequest<Response012002>(Request012002{});
}

Task<Result<AssetAmountResponse>> ApiClient::SendAssetAmount(int assetId, int amount) {
  return SendRequest<AssetAmountResponse>(AssetAmountRequest{
      .assetAmountCommand = AssetAmountCommand{std::to_string(assetId), std::to_string(amount)}});
}

Task<Result<Response012004>> ApiClient::Send012004() {
  return SendRequest<Response012004>(Request012004{});
}

}  // namespace Plotvane
