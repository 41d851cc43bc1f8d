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

/// Tells the makers how their game is played. Records wait in a queue, also in the file "anl.dat", until a
/// call to the server takes them along and the server names them as received. Also speaks to the services
/// that know how the player came to the game.
class AnalyticsService : public ApiClient::IAnalyticsSink {
 public:
  /// `types` has the records of services. `applicationId` is as in "net.studio.game".
  AnalyticsService(Scheduler& scheduler, const LocalFileStore& files, const RecordTypes& types,
                   const ExternalServices& externalServices, const ServiceSettings& settings,
                   const std::string& applicationId, CrashReportMetadata& crashData);
  ~AnalyticsService() override;
  /// Hands all records to the file store, also those of the last second.
  void Flush();

  using ChoiceMetrics = std::map<std::string, std::string>;
  /// Where the reader is, which later records tell: the numbers of episode and chapter from 1 on, and the
  /// names under which the chapter's choices are reported.
  void SetContext(int episodeId, int chapterId, std::optional<ChoiceMetrics> choiceMetrics);

  void SendMetric(const std::string& key, std::vector<std::string> values);
  void SendAssetDownload(int assetNum, int ms);
  void SendReview(int star);
  /// An advert was over within three seconds. Nobody wants to know yet.
  void OnShortAd() {}

  void SendLoginEvent();
  void SendEpisodeCompleted(const std::string& episodeId);
  void SendChapterCompleted(const std::string& chapterId);

  /// Who sent the player to the game, for the log-in; empty when unknown.
  std::string GetReferrer();
  /// Takes the referrer from a link that opened the game.
  void ParseLink(const std::string& link);

  bool HasPendingAnalytics() const override { return sendingEnabled && !queue.empty(); }
  std::string TakePendingAnalytics() override;
  void Remove(const std::vector<std::string>& ids) override;
  void DisableAnalytics() override { sendingEnabled = false; }

  /// The store's name for attribution, which the application id carries as its fourth part.
  static std::string StoreName(const std::string& applicationId);

 private:
  using Queue = std::vector<std::shared_ptr<Data::AnalyticsData>>;

  void Add(std::shared_ptr<Data::AnalyticsData> record);
  Queue ReadQueue() const;
  void Write();
  Task<> WriteAfter1s();

  void SendEvent(const std::string& name, const std::map<std::string, std::string>& parameters);
  void InitPushMessaging();
  void InitSocialLogin(const std::string& applicationId);
  void FetchDeferredLink();

  Scheduler& scheduler;
  const LocalFileStore& files;
  const RecordTypes& types;
  const ExternalServices externalServices;
  CrashReportMetadata& crashData;

  /// Its records never change.
  Queue queue;
  bool sendingEnabled = true;

  Scheduler::Handle writeRoutine;
  /// The file has, or is about to get, the queue as it is.
  bool isStored = true;

  int episodeId = 0, chapterId = 0;
  std::optional<ChoiceMetrics> choiceMetrics;
  std::optional<std::string> referrer;
};

}  // namespace Plotvane
