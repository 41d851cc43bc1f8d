#pragma once

#include <functional>
#include <initializer_list>
#include <memory>

#include "api/ApiTransport.h"
#include "base/Result.h"
#include "records/Login.h"
#include "records/Progress.h"
#include "records/Reports.h"

namespace Plotvane {

/// The game's only way to its server: one operation per call. Those that cost are never sent a second time
/// once they may have reached the server; `Failure::mayHaveBeenProcessed` then asks for a look at the
/// balance.
class ApiClient {
 public:
  /// Analytics records that wait to ride along with a call.
  class IAnalyticsSink {
   public:
    virtual ~IAnalyticsSink() = default;
    virtual bool HasPendingAnalytics() const = 0;
    /// As JSON text. The records stay queued until the server has acknowledged them.
    virtual std::string TakePendingAnalytics() = 0;
    virtual void Remove(const std::vector<std::string>& ids) = 0;
    /// The server wants no more of them.
    virtual void DisableAnalytics() = 0;
  };

  struct Identity {
    /// The install's two identifiers, the account's name and password.
    std::string username, password;
    std::string appVersion;
  };
  struct ProgressPosition {
    int dramaId = 0, episodeId = 0, storyId = 0, chapterId = 0, commandId = 0, saveSlot = 0;
    /// The save itself.
    std::string data;
  };

  /// Without a sink no call carries analytics. The clock is set by every answer.
  ApiClient(Scheduler& scheduler, HttpClient& http, ApiSettings settings, Identity identity,
            IAnalyticsSink* analyticsSink = nullptr, ServerClock* clock = nullptr);
  /// Whoever awaits a reply lets go of it before.
  ~ApiClient();

  /// They take over (`Failure::isHandled`) when the server asks for an update or is under maintenance:
  /// until when, in Unix seconds or 0, and two links to read more.
  std::function<void()> forceUpdateHandler;
  std::function<void(int timeTill, Records::Text linkEn, Records::Text linkRu)> maintenanceHandler;

  template <class Response>
  using Reply = Task<Result<Response>>;
  using Text = Records::Text;

  Reply<Records::LoginResponse> Login(Text accountId, std::string packageName, Text referrer,
                                      std::string constantsVersion, Text deviceName, Text countryCode);
  Reply<Records::UserStatusResponse> GetUserStatus();

  /// Opening the next chapter costs a ticket: `RetryPolicy::OnlyIfUnsent`. Loading again where the reader is
  /// doesn't.
  Reply<Records::LoadGameProgressResponse> LoadGameProgress(int dramaId, int episodeId, int chapterId,
                                                            int saveSlot,
                                                            RetryPolicy retryPolicy = RetryPolicy::Always);
  Reply<Records::SaveGameProgressResponse> SaveGameProgress(ProgressPosition position, Text nickname,
                                                            float systemVolume, float appVolume);
  Reply<Records::EndChapterResponse> EndChapter(ProgressPosition position);
  Reply<Records::Response050009> RestartChapter(int dramaId, int episodeId, int chapterId, int saveSlot);
  Reply<Records::JumpToChapterResponse> JumpToChapter(int dramaId, int episodeId, int chapterId,
                                                      int saveSlot);
  Reply<Records::ResetGameProgressResponse> ResetGameProgress(int dramaId, int episodeId, int saveSlot);

  Reply<Records::LocalPurchaseResponse> RequestLocalPurchase(std::string productKey, int productNum,
                                                             int dramaId, int episodeId, int chapterId);
  Reply<Records::ExchangeResponse> RequestExchange(int assetId, int assetNum, int exchangeAssetGroupId,
                                                   int exchangeAssetNum);
  Reply<Records::Response050011> RequestTicketRefill();
  Reply<Records::VideoBonusResponse> RequestVideoBonus();
  Reply<Records::MinigameStartResponse> RequestMinigameStart();
  Reply<Records::MinigameAdBonusResponse> RequestMinigameAdBonus();

  Reply<Records::LanguageListResponse> DownloadLanguageList(std::string packageName);
  Reply<Records::I18nResponse> DownloadI18N(int languageId);
  Reply<Records::SetLanguageResponse> SetLanguage(int languageId);
  Reply<Records::ResourcesListResponse> DownloadResourcesList(int dramaId, std::string packageName,
                                                              std::vector<std::string> hashList);

  Reply<Records::ErrorReportResponse> SendErrorReport(std::string request, std::string response);

  // The server answers these too; the game itself does not need them.
  Reply<Records::Response050008> Send050008(int dramaId, int episodeId, int chapterId, int saveSlot,
                                            RetryPolicy retryPolicy = RetryPolicy::Always);
  Reply<Records::DramaDataResponse> GetDramaData(int dramaId);
  Reply<Records::DramaManifestResponse> GetDramaManifest(int dramaId, int serial);
  Reply<Records::DramaSearchResponse> SearchDramas(std::string keyword);
  Reply<Records::AppUrlResponse> GetAppUrl(std::string packageName);
  Reply<Records::ShopProductsResponse> GetShopProducts();
  Reply<Records::LogReportResponse> SendLogReport(std::string condition, std::string type, std::string trace);
  /// A value whose name the command holds already is dropped.
  Reply<Records::GenericCommandResponse> SendGenericCommand(int dramaId, int episodeId, int chapterId,
                                                            std::string desc, Records::Pairs<int> values);
  Reply<Records::Response012001> Send012001();
  Reply<Records::Response012002> Send012002();
  Reply<Records::AssetAmountResponse> SendAssetAmount(int assetId, int assetNum);
  Reply<Records::Response012004> Send012004();

 private:
  using HeaderNames = std::initializer_list<std::string_view>;
  struct HeaderValues {
    Text referrer, packageName, deviceName, countryCode;
  };
  std::vector<HttpHeader> FillHeaders(HeaderNames names, const HeaderValues& values = {}) const;

  /// A call on its way.
  struct Call {
    std::vector<HttpHeader> headers;
    Bytes request;
    RetryPolicy retryPolicy = RetryPolicy::Always;
    /// Held while analytics ride along.
    std::shared_ptr<void> analytics;
  };
  template <class Response, class Request>
  Reply<Response> SendRequest(std::vector<HttpHeader> headers, Request request,
                              RetryPolicy retryPolicy = RetryPolicy::Always);
  std::optional<Records::AnalyticsCommand> LoadAnalytics(Call& call);
  template <class Response>
  Reply<Response> Receive(Call call);
  Task<ApiTransport::Outcome> Send(const Call& call);
  std::optional<Failure> Finish(Call& call, ApiTransport::Outcome& outcome, bool isRead,
                                const std::string& error, Records::List<std::string> analyticsAnswers);
  Failure HandleFailure(const ApiTransport::Outcome& outcome, const Call& call);
  Task<> Report(std::string request, std::string response);

  Scheduler& scheduler;
  ApiTransport transport;
  const std::string appVersion;
  IAnalyticsSink* const analyticsSink;
  /// Held by the call that carries analytics. One at a time does, so that no record is sent twice.
  std::weak_ptr<void> analyticsInFlight;
  /// Reports of failed calls, which nobody awaits.
  std::vector<Scheduler::Handle> reports;
};

}  // namespace Plotvane
