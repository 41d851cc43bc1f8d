#pragma once

#include <functional>

#include "api/ApiTransport.h"
#include "base/Result.h"
#include "platform/tasks/AsyncMutex.h"
#include "records/Login.h"
#include "records/Progress.h"
#include "records/Reports.h"

namespace Plotvane {

/// Client for the game's server, with one function per request. Requests that cost tickets or rubies aren't
/// retried if the server may have processed them: they fail with `Failure::mayHaveBeenProcessed`, and the
/// caller must check the balance.
class ApiClient {
 public:
  /// Interface to the queue of analytics records. The client adds them to its other requests.
  class IAnalyticsSink {
   public:
    virtual ~IAnalyticsSink() = default;
    virtual bool HasPendingAnalytics() const = 0;
    /// Returns queued records as JSON. They stay in the queue until `Remove` is called.
    virtual std::string TakePendingAnalytics() = 0;
    /// Removes records from the queue after the server has acknowledged them.
    virtual void Remove(const std::vector<std::string>& acknowledgedAnalyticsIds) = 0;
    /// Called when the server no longer accepts analytics.
    virtual void DisableAnalytics() = 0;
  };

  struct Identity {
    /// Name and password of the player's account: see `DeviceId`.
    std::string username, password;
    std::string appVersion;
  };
  /// A save to upload, with the numbers by which the server identifies it.
  struct ProgressPosition {
    int dramaId = 0, episodeId = 0, storyId = 0, chapterId = 0, commandId = 0, saveSlot = 0;
    /// The save as JSON.
    std::string data;
  };

  /// `analyticsSink` and `clock` can be null. Each response sets the clock to the server's time.
  ApiClient(Scheduler& scheduler, HttpClient& http, ApiSettings settings, Identity identity,
            IAnalyticsSink* analyticsSink = nullptr, ServerClock* clock = nullptr);
  /// Stop all tasks that wait for a response before destroying the client.
  ~ApiClient();

  // These handlers tell the player why a request has failed. The request's failure then has
  // `wasShownToPlayer` set, so that the caller doesn't show another message.

  /// Called when the server requires a newer version of the application.
  std::function<void()> forceUpdateHandler;
  /// Called when the server is under maintenance. `endUnixTime`: the end of the maintenance, or 0 if unknown.
  /// The links lead to pages with more information.
  std::function<void(int endUnixTime, Records::OptionalText linkEn, Records::OptionalText linkRu)>
      maintenanceHandler;

  using OptionalText = Records::OptionalText;

  Task<Result<Records::LoginResponse>> Login(OptionalText accountId, std::string packageName,
                                             OptionalText referrer, std::string constantsVersion,
                                             OptionalText deviceName, OptionalText countryCode);
  Task<Result<Records::UserStatusResponse>> GetUserStatus();

  /// Starts a chapter on the server and loads the player's saves. A chapter that the player hasn't started
  /// before can cost a ticket: pass `RetryPolicy::OnlyIfUnsent` for it.
  Task<Result<Records::LoadGameProgressResponse>> LoadGameProgress(
      int dramaId, int episodeId, int chapterId, int saveSlot, RetryPolicy retryPolicy = RetryPolicy::Always);
  Task<Result<Records::SaveGameProgressResponse>> SaveGameProgress(ProgressPosition position,
                                                                   OptionalText nickname, float systemVolume,
                                                                   float appVolume);
  Task<Result<Records::EndChapterResponse>> EndChapter(ProgressPosition position);
  Task<Result<Records::RestartChapterResponse>> RestartChapter(int dramaId, int episodeId, int chapterId,
                                                               int saveSlot);
  Task<Result<Records::JumpToChapterResponse>> JumpToChapter(int dramaId, int episodeId, int chapterId,
                                                             int saveSlot);
  Task<Result<Records::ResetGameProgressResponse>> ResetGameProgress(int dramaId, int episodeId,
                                                                     int saveSlot);

  Task<Result<Records::LocalPurchaseResponse>> RequestLocalPurchase(std::string productKey, int productCount,
                                                                    int dramaId, int episodeId,
                                                                    int chapterId);
  Task<Result<Records::ExchangeResponse>> RequestExchange(int assetId, int amount, int costCurrencyId,
                                                          int cost);
  Task<Result<Records::TicketRefillResponse>> RequestTicketRefill();
  Task<Result<Records::VideoBonusResponse>> RequestVideoBonus();
  Task<Result<Records::MinigameStartResponse>> RequestMinigameStart();
  Task<Result<Records::MinigameAdBonusResponse>> RequestMinigameAdBonus();

  Task<Result<Records::LanguageListResponse>> DownloadLanguageList(std::string packageName);
  Task<Result<Records::I18nResponse>> DownloadI18N(int languageId);
  Task<Result<Records::SetLanguageResponse>> SetLanguage(int languageId);
  Task<Result<Records::ResourcesListResponse>> DownloadResourcesList(int dramaId, std::string packageName,
                                                                     std::vector<std::string> hashList);

  Task<Result<Records::ErrorReportResponse>> SendErrorReport(std::string failedRequest, std::string error);

  // Functions for requests that the server supports, but the game doesn't use. Numbers in their names are the
  // server's command codes.

  Task<Result<Records::Response050008>> Send050008(int dramaId, int episodeId, int chapterId, int saveSlot,
                                                   RetryPolicy retryPolicy = RetryPolicy::Always);
  Task<Result<Records::DramaDataResponse>> GetDramaData(int dramaId);
  Task<Result<Records::DramaManifestResponse>> GetDramaManifest(int dramaId, int serialNumber);
  Task<Result<Records::DramaSearchResponse>> SearchDramas(std::string keyword);
  Task<Result<Records::AppUrlResponse>> GetAppUrl(std::string packageName);
  Task<Result<Records::ShopProductsResponse>> GetShopProducts();
  Task<Result<Records::LogReportResponse>> SendLogReport(std::string message, std::string logType,
                                                         std::string stackTrace);
  /// Sends a free-form report about a chapter, with `values` as additional fields. If the report already has
  /// a field with the same name, the value is skipped.
  Task<Result<Records::GenericCommandResponse>> SendGenericCommand(int dramaId, int episodeId, int chapterId,
                                                                   std::string description,
                                                                   Records::Pairs<int> values);
  Task<Result<Records::Response012001>> Send012001();
  Task<Result<Records::Response012002>> Send012002();
  Task<Result<Records::AssetAmountResponse>> SendAssetAmount(int assetId, int amount);
  Task<Result<Records::Response012004>> Send012004();

 private:
  /// An encoded request.
  struct Call {
    std::vector<HttpHeader> headers;
    Bytes request;
    RetryPolicy retryPolicy = RetryPolicy::Always;
  };
  template <class Response, class Request>
  Task<Result<Response>> SendRequest(std::vector<HttpHeader> headers, Request request,
                                     RetryPolicy retryPolicy = RetryPolicy::Always);
  /// Sends a request without additional headers.
  template <class Response, class Request>
  Task<Result<Response>> SendRequest(Request request, RetryPolicy retryPolicy = RetryPolicy::Always);
  template <class Response, class Request>
  Task<Result<Response>> SendRequestAndPendingAnalytics(std::vector<HttpHeader> headers, Request request);
  template <class Response>
  void RemoveAcknowledgedAnalytics(const Response& response) const;
  template <class Response>
  Task<Result<Response>> SendAndDecode(Call call);
  Task<ApiTransport::Outcome> SendWithValidToken(const Call& call);
  void DisableAnalyticsIfServerRejectsThem(const HttpResponse& response) const;
  Failure HandleFailure(const ApiTransport::Outcome& outcome, const Call& call);
  void CallMaintenanceHandler(const HttpResponse& response) const;
  void ReportError(const Bytes& request, const std::string& error);
  /// Sends an error report. The task has no result, because the scheduler can only start such tasks.
  Task<> SendErrorReportAndIgnoreResult(std::string failedRequest, std::string error);

  Scheduler& scheduler;
  ApiTransport transport;
  const std::string appVersion;
  IAnalyticsSink* const analyticsSink;
  /// Locked while a request sends analytics records, so that no other request sends the same ones.
  AsyncMutex analyticsMutex;
  /// Error reports that are being sent.
  std::vector<Scheduler::Handle> reports;
};

}  // namespace Plotvane
