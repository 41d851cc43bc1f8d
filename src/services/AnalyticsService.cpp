#include "services/AnalyticsService.h"

#include <set>
#include <utility>

#include <nlohmann/json.hpp>

#include "base/Log.h"
#include "base/Utf.h"
#include "services/DeepLink.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

constexpr const char* QueueFile = "anl.dat";
/// Larger files are ignored: reading them would take too long.
constexpr std::size_t MaxQueueFileBytes = 100000;

/// Maximum length of the analytics data in a request, in UTF-16 code units.
constexpr std::size_t MaxRequestLength = 10000;
// Start and end of the JSON text in a request. The records are the elements of the list.
constexpr std::string_view ListStart = R"({"list":[)", ListEnd = "]}";

/// Copies the fields of a record to `json` if the record has the type `T`.
template <class T>
void AddFieldsOf(const Data::AnalyticsData& record, nlohmann::ordered_json& json) {
  const T* typedRecord = dynamic_cast<const T*>(&record);
  if (!typedRecord) return;
  ForEachField<T>([&](const auto& field) { json[std::string(field.name)] = typedRecord->*field.member; });
}

std::string ToJson(const Data::AnalyticsData& record) {
  nlohmann::ordered_json json;
  AddFieldsOf<Data::MetricsAnalyticsData>(record, json);
  AddFieldsOf<Data::AssetDownloadAnalyticsData>(record, json);
  AddFieldsOf<Data::ReviewAnalyticsData>(record, json);
  json["type"] = record.Type();
  return json.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

/// Whether another record can be appended to a request without exceeding its limit.
bool FitsIntoRequest(const std::string& request, const std::string& record) {
  return Utf16Length(request) + Utf16Length(record) <= MaxRequestLength - ListEnd.size();
}

/// Whether a record is valid and fits into an empty request. Any other record would block all records behind
/// it in the queue forever.
bool CanBeSent(const std::shared_ptr<Data::AnalyticsData>& record) {
  return record && FitsIntoRequest(std::string(ListStart), ToJson(*record));
}

std::string JoinWithSemicolons(const std::vector<std::string>& values) {
  std::string joined;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (i > 0) joined += ';';
    joined += values[i];
  }
  return joined;
}

}  // namespace

/// Reads the analytics records that the server hasn't acknowledged yet. Then starts the external services:
/// push messages, the social login, and the attribution service, which determines how players found the game.
AnalyticsService::AnalyticsService(Scheduler& scheduler, const LocalFileStore& files,
                                   const RecordTypes& types, const ExternalServices& externalServices,
                                   const ServiceSettings& settings, const std::string& applicationId,
                                   CrashReportMetadata& crashData)
    : scheduler(scheduler),
      files(files),
      types(types),
      externalServices(externalServices),
      crashData(crashData),
      queue(ReadQueue()) {
  const auto started =
      externalServices.attribution->Start(settings.attributionKey, applicationId, StoreName(applicationId));
  if (!started) Log::Info("Unable to start the attribution service: " + started.error().message);
  InitPushMessaging();
  if (!settings.socialLoginId.empty()) InitSocialLogin(settings.socialLoginId);
}

AnalyticsService::~AnalyticsService() {
  pendingWrite.Stop();
  Flush();
}

// --- Analytics records

void AnalyticsService::SetContext(int episodeId, int chapterId, std::optional<ChoiceMetrics> choiceMetrics) {
  this->episodeId = episodeId;
  this->chapterId = chapterId;
  this->choiceMetrics = std::move(choiceMetrics);
}

/// Adds a record to the queue of analytics data. Several values are joined by semicolons. If the chapter
/// defines a name for a choice, the choice is reported under that name.
void AnalyticsService::SendMetric(const std::string& key, std::vector<std::string> values) {
  const bool isSingleChoice = key == "choice" && values.size() == 1;
  if (choiceMetrics && isSingleChoice) {
    const auto metric = choiceMetrics->find(values.front());
    if (metric != choiceMetrics->end()) values = {metric->second};
  }
  auto record = std::make_shared<Data::MetricsAnalyticsData>();
  record->episode_id = episodeId;
  record->chapter_id = chapterId;
  record->key = key;
  record->value = JoinWithSemicolons(values);
  Add(std::move(record));
}

void AnalyticsService::SendAssetDownload(int progressReportCount, int durationMs) {
  auto record = std::make_shared<Data::AssetDownloadAnalyticsData>();
  record->episode_id = episodeId;
  record->chapter_id = chapterId;
  record->asset_num = progressReportCount;
  record->ms = durationMs;
  Add(std::move(record));
}

void AnalyticsService::SendReview(int stars) {
  auto record = std::make_shared<Data::ReviewAnalyticsData>();
  record->star = stars;
  Add(std::move(record));
}

void AnalyticsService::Add(std::shared_ptr<Data::AnalyticsData> record) {
  if (!sendingEnabled || !CanBeSent(record)) return;
  queue.push_back(std::move(record));
  ScheduleQueueWrite();
}

/// Returns as many records as fit into one request, as JSON. They stay in the queue until the server has
/// acknowledged them.
std::string AnalyticsService::TakePendingAnalytics() {
  std::string request(ListStart);
  for (const auto& record : queue) {
    const std::string json = ToJson(*record);
    if (!FitsIntoRequest(request, json)) break;
    const bool isFirst = request.size() == ListStart.size();
    if (!isFirst) request += ',';
    request += json;
  }
  return request.append(ListEnd);
}

void AnalyticsService::Remove(const std::vector<std::string>& recordIds) {
  const std::set<std::string> acknowledged(recordIds.begin(), recordIds.end());
  const auto isAcknowledged = [&](const auto& record) { return acknowledged.contains(record->id); };
  if (std::erase_if(queue, isAcknowledged) > 0) ScheduleQueueWrite();
}

// --- The queue's file

AnalyticsService::Queue AnalyticsService::ReadQueue() const {
  const auto bytes = files.Read(QueueFile);
  if (!bytes || bytes->size() > MaxQueueFileBytes) return {};
  Queue stored = BinarySerializer(types).Deserialize<Queue>(*bytes).value_or(Queue());
  // A null record at the start makes the whole file invalid. Other invalid records are skipped.
  if (!stored.empty() && !stored.front()) return {};
  std::erase_if(stored, [](const auto& record) { return !CanBeSent(record); });
  return stored;
}

/// Writes the queue a second after its last change.
void AnalyticsService::ScheduleQueueWrite() {
  isStored = false;
  pendingWrite.Stop();
  pendingWrite = scheduler.Start(WriteQueueAfterDelay());
}

Task<> AnalyticsService::WriteQueueAfterDelay() {
  co_await scheduler.Delay(1);
  Flush();
}

void AnalyticsService::Flush() {
  if (isStored) return;
  isStored = true;
  files.WriteAsync(
      QueueFile,
      BinarySerializer(types).Serialize(queue, {.compression = BinarySerializer::Compression::Deflate}),
      [] { Log::Warning("Unable to store the analytics queue"); });
}

// --- Attribution

std::string AnalyticsService::StoreName(const std::string& applicationId) {
  constexpr int partsBeforeStore = 3;
  std::size_t start = 0;
  for (int part = 0; part < partsBeforeStore; ++part) {
    const std::size_t dot = applicationId.find('.', start);
    if (dot == applicationId.npos) return "googleplay";
    start = dot + 1;
  }
  return applicationId.substr(start, applicationId.find('.', start) - start);
}

void AnalyticsService::SendEvent(const std::string& name,
                                 const std::map<std::string, std::string>& parameters) {
  const auto sent = externalServices.attribution->SendEvent(name, parameters);
  if (!sent) Log::Error("Unable to send the attribution event " + name + ": " + sent.error().message);
}
void AnalyticsService::SendLoginEvent() {
  SendEvent("af_login", {});
}
void AnalyticsService::SendEpisodeCompleted(const std::string& episodeId) {
  SendEvent("g_episode_completed", {{"episodeid", episodeId}});
}
void AnalyticsService::SendChapterCompleted(const std::string& chapterId) {
  SendEvent("g_chapter_completed", {{"chapterid", chapterId}});
}

std::string AnalyticsService::GetReferrer() {
  if (!referrer) referrer = externalServices.installReferrer();
  return referrer.value_or("");
}

void AnalyticsService::ParseLink(const std::string& referralLink) {
  if (referralLink.empty()) return;
  const std::optional<DeepLink> deepLink = DeepLink::Parse(referralLink);
  if (!deepLink) return Log::Error("Error parsing deeplink: " + referralLink);
  const auto parameter = deepLink->query.find("referrer");
  if (deepLink->host == "referrer" && parameter != deepLink->query.end()) referrer = parameter->second;
}

// --- Push messages

void AnalyticsService::InitPushMessaging() {
  crashData.SetPushState(PushState::Initializing);
  const auto started = externalServices.pushMessaging->StartAvailabilityCheck(
      [this](const Result<>& availability) { OnPushAvailabilityChecked(availability); });
  if (!started) crashData.SetPushState(PushState::ErrorPrefix + started.error().message);
}

/// Registers for push messages if the device can receive them. Records each step for crash reports.
void AnalyticsService::OnPushAvailabilityChecked(const Result<>& availability) {
  crashData.SetPushState(PushState::Checked);
  if (availability) return RegisterForPushMessages();
  const std::string& reason = availability.error().message;
  crashData.SetPushState(PushState::UnavailablePrefix + reason);
  Log::Error("Push messages aren't available on this device: " + reason);
}

/// Registers this device for push messages. Records each step for crash reports.
void AnalyticsService::RegisterForPushMessages() {
  const auto onRegistered = [this] {
    crashData.SetPushState(PushState::TokenReceived);
    SubscribeToPushTopic();
  };
  const auto onMessage = [](const std::string& sender) {
    Log::Info("Received a new message from: " + sender);
  };
  externalServices.pushMessaging->Listen(onRegistered, onMessage);
  crashData.SetPushState(PushState::Listening);
}

void AnalyticsService::SubscribeToPushTopic() {
#ifdef NDEBUG
  const std::string topic = "prod.allDevices.any";
#else
  const std::string topic = "dev.allDevices.any";
#endif
  externalServices.pushMessaging->Subscribe(topic, [this] { crashData.SetPushState(PushState::Subscribed); });
}

// --- Social login, which provides the deep link that led the player to the app store

void AnalyticsService::InitSocialLogin(const std::string& socialLoginId) {
  if (externalServices.socialLogin->IsInitialized()) return FetchDeferredDeepLink();
  externalServices.socialLogin->Initialize(socialLoginId, [this] {
    if (externalServices.socialLogin->IsInitialized()) return FetchDeferredDeepLink();
    Log::Info("Unable to initialize the social login");
  });
}

void AnalyticsService::FetchDeferredDeepLink() {
  externalServices.socialLogin->ReportAppActivated();
  externalServices.socialLogin->FetchDeferredDeepLink(
      [this](const std::optional<std::string>& link) { ParseLink(link.value_or("")); });
}

}  // namespace Plotvane
