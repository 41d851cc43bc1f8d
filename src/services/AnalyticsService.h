#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "api/ApiClient.h"
#include "platform/files/LocalFileStore.h"
#include "services/CrashReportMetadata.h"
#include "services/ServiceRecords.h"
#include "services/ServiceSettings.h"
#include "storage/RecordTypes.h"

namespace Plotvane {

/// Collects analytics records, and reports events to the attribution service, which determines how players
/// found the game. Also subscribes to push messages, and asks the social login service for the link through
/// which a new player found the game.
///
/// Records are queued, and stored in the file "anl.dat", until a request to the server includes them and the
/// server acknowledges them.
class AnalyticsService : public ApiClient::IAnalyticsSink {
 public:
  /// `types` must contain the types that `RegisterServiceRecordTypes` adds. `applicationId`: for example,
  /// "net.studio.game".
  AnalyticsService(Scheduler& scheduler, const LocalFileStore& files, const RecordTypes& types,
                   const ExternalServices& externalServices, const ServiceSettings& settings,
                   const std::string& applicationId, CrashReportMetadata& crashData);
  ~AnalyticsService() override;
  /// Starts writing the queue to its file now. Without this call, changes are written after a second.
  void Flush();

  using ChoiceMetrics = std::map<std::string, std::string>;
  /// Sets the player's position, which is added to later records. `episodeId` and `chapterId` are 1-based.
  /// `choiceMetrics` maps the chapter's options to the names under which they are reported.
  void SetContext(int episodeId, int chapterId, std::optional<ChoiceMetrics> choiceMetrics);

  void SendMetric(const std::string& key, std::vector<std::string> values);
  /// Reports a finished download. `progressReportCount`: how often progress was reported, which is once at
  /// the start and once after each file.
  void SendAssetDownload(int progressReportCount, int durationMs);
  void SendReview(int stars);
  /// Called when an ad has ended within three seconds. Does nothing, because short ads aren't reported.
  void OnShortAd() {}

  void SendLoginEvent();
  void SendEpisodeCompleted(const std::string& episodeId);
  void SendChapterCompleted(const std::string& chapterId);

  /// Returns who referred the player to the game. Empty if unknown.
  std::string GetReferrer();
  /// Reads the referrer from the deep link that led the player to the app store, for `GetReferrer`.
  void ParseLink(const std::string& referralLink);

  bool HasPendingAnalytics() const override { return sendingEnabled && !queue.empty(); }
  std::string TakePendingAnalytics() override;
  void Remove(const std::vector<std::string>& recordIds) override;
  void DisableAnalytics() override { sendingEnabled = false; }

  /// Returns the attribution service's name for the app store for which the application was built: the fourth
  /// part of the application's id, such as "market" in "net.studio.game.market", or "googleplay" if there is
  /// none.
  static std::string StoreName(const std::string& applicationId);

 private:
  using Queue = std::vector<std::shared_ptr<Data::AnalyticsData>>;

  void Add(std::shared_ptr<Data::AnalyticsData> record);
  Queue ReadQueue() const;
  void ScheduleQueueWrite();
  Task<> WriteQueueAfterDelay();

  void SendEvent(const std::string& name, const std::map<std::string, std::string>& parameters);

  void InitPushMessaging();
  /// Called when the device has checked whether it can receive push messages.
  void OnPushAvailabilityChecked(const Result<>& availability);
  void RegisterForPushMessages();
  void SubscribeToPushTopic();

  void InitSocialLogin(const std::string& socialLoginId);
  void FetchDeferredDeepLink();

  Scheduler& scheduler;
  const LocalFileStore& files;
  const RecordTypes& types;
  const ExternalServices externalServices;
  CrashReportMetadata& crashData;

  /// Records that the server hasn't acknowledged yet. They must not be modified.
  Queue queue;
  bool sendingEnabled = true;

  Scheduler::Handle pendingWrite;
  /// False if the queue has changed since it was last written.
  bool isStored = true;

  int episodeId = 0, chapterId = 0;
  std::optional<ChoiceMetrics> choiceMetrics;
  std::optional<std::string> referrer;
};

}  // namespace Plotvane
