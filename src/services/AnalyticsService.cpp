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
/// A larger file is not worth the time that reading it would take.
constexpr std::size_t ReadLimit = 100000;

/// The most text that rides along with one call, in 16-bit units.
constexpr std::size_t TextLimit = 10000;
constexpr std::string_view TextStart = R"({"list":[)", TextEnd = "]}";

template <class T>
bool Describe(const Data::AnalyticsData& record, nlohmann::ordered_json& json) {
  const T* typed = dynamic_cast<const T*>(&record);
  if (typed)
    ForEachField<T>([&](const auto& field) { json[std::string(field.name)] = typed->*field.member; });
  return typed;
}

std::string ToText(const Data::AnalyticsData& record) {
  nlohmann::ordered_json json;
  Describe<Data::MetricsAnalyticsData>(record, json) ||
      Describe<Data::AssetDownloadAnalyticsData>(record, json) ||
      Describe<Data::ReviewAnalyticsData>(record, json);
  json["type"] = record.Type();
  return json.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

bool Fits(const std::string& before, const std::string& record) {
  return Utf16Length(before) + Utf16Length(record) <= TextLimit - TextEnd.size();
}

/// One that never fits would keep all behind it waiting for ever.
bool CanBeSent(const std::shared_ptr<Data::AnalyticsData>& record) {
  return record && Fits(std::string(TextStart), ToText(*record));
}

std::string Join(const std::vector<std::string>& values) {
  std::string joined;
  for (const std::string& value : values) (joined += &value == &values.front() ? "" : ";") += value;
  return joined;
}

}  // namespace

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
  if (!started) Log::Info("Attribution did not start: " + started.error().message);
  InitPushMessaging();
  if (!settings.socialLoginId.empty()) InitSocialLogin(settings.socialLoginId);
}

AnalyticsService::~AnalyticsService() {
  writeRoutine.Stop();
  Flush();
}

std::string AnalyticsService::StoreName(const std::string& applicationId) {
  std::size_t start = 0;
  for (int part = 1; part < 4; ++part) {
    start = applicationId.find('.', start);
    if (start++ == applicationId.npos) return "googleplay";
  }
  return applicationId.substr(start, applicationId.find('.', start) - start);
}

AnalyticsService::Queue AnalyticsService::ReadQueue() const {
  const auto bytes = files.Read(QueueFile);
  if (!bytes || bytes->size() > ReadLimit) return {};
  Queue stored = BinarySerializer(types).Deserialize<Queue>(*bytes).value_or(Queue());
  if (!stored.empty() && !stored.front()) return {};
  std::erase_if(stored, [](const auto& record) { return !CanBeSent(record); });
  return stored;
}

void AnalyticsService::SetContext(int episodeId, int chapterId, std::optional<ChoiceMetrics> choiceMetrics) {
  this->episodeId = episodeId;
  this->chapterId = chapterId;
  this->choiceMetrics = std::move(choiceMetrics);
}

void AnalyticsService::SendMetric(const std::string& key, std::vector<std::string> values) {
  if (choiceMetrics && key == "choice" && values.size() == 1) {
    const auto name = choiceMetrics->find(values.front());
    if (name != choiceMetrics->end()) values = {name->second};
  }
  auto record = std::make_shared<Data::MetricsAnalyticsData>();
  record->episode_id = episodeId;
  record->chapter_id = chapterId;
  record->key = key;
  record->value = Join(values);
  Add(std::move(record));
}

void AnalyticsService::SendAssetDownload(int assetNum, int ms) {
  auto record = std::make_shared<Data::AssetDownloadAnalyticsData>();
  record->episode_id = episodeId;
  record->chapter_id = chapterId;
  record->asset_num = assetNum;
  record->ms = ms;
  Add(std::move(record));
}

void AnalyticsService::SendReview(int star) {
  auto record = std::make_shared<Data::ReviewAnalyticsData>();
  record->star = star;
  Add(std::move(record));
}

void AnalyticsService::Add(std::shared_ptr<Data::AnalyticsData> record) {
  if (!sendingEnabled || !CanBeSent(record)) return;
  queue.push_back(std::move(record));
  Write();
}

void AnalyticsService::Write() {
  isStored = false;
  writeRoutine.Stop();
  writeRoutine = scheduler.Start(WriteAfter1s());
}

Task<> AnalyticsService::WriteAfter1s() {
  co_await scheduler.Seconds(1);
  Flush();
}

void AnalyticsService::Flush() {
  if (std::exchange(isStored, true)) return;
  files.WriteAsync(
      QueueFile,
      BinarySerializer(types).Serialize(queue, {.compression = BinarySerializer::Compression::Deflate}),
      [] { Log::Warning("The analytics queue could not be stored"); });
}

std::string AnalyticsService::TakePendingAnalytics() {
  std::string text(TextStart);
  for (const auto& record : queue) {
    const std::string next = ToText(*record);
    if (!Fits(text, next)) break;
    if (text.size() > TextStart.size()) text += ',';
    text += next;
  }
  return text.append(TextEnd);
}

void AnalyticsService::Remove(const std::vector<std::string>& ids) {
  const std::set<std::string> taken(ids.begin(), ids.end());
  if (std::erase_if(queue, [&](const auto& record) { return taken.contains(record->id); }) > 0) Write();
}

void AnalyticsService::SendEvent(const std::string& name,
                                 const std::map<std::string, std::string>& parameters) {
  const auto sent = externalServices.attribution->SendEvent(name, parameters);
  if (!sent) Log::Error("Attribution event: " + sent.error().message);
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

void AnalyticsService::ParseLink(const std::string& link) {
  if (link.empty()) return;
  const auto read = DeepLink::Read(link);
  if (!read) return Log::Error("Error parsing deeplink: " + link);
  const auto named = read->query.find("referrer");
  if (read->host == "referrer" && named != read->query.end()) referrer = named->second;
}

void AnalyticsService::InitPushMessaging() {
#ifdef NDEBUG
  const std::string topic = "prod.allDevices.any";
#else
  const std::string topic = "dev.allDevices.any";
#endif
  crashData.SetPushState("in");
  const auto onRegistered = [this, topic] {
    crashData.SetPushState("tr");
    externalServices.pushMessaging->Subscribe(topic, [this] { crashData.SetPushState("st"); });
  };
  const auto onMessage = [](const std::string& sender) {
    Log::Info("Received a new message from: " + sender);
  };
  const auto started =
      externalServices.pushMessaging->CheckDependencies([=, this](const std::string& status) {
        crashData.SetPushState("cw");
        if (status != PushMessaging::Available) {
          crashData.SetPushState("er " + status);
          return Log::Error("The device lacks what push messages need: " + status);
        }
        externalServices.pushMessaging->Listen(onRegistered, onMessage);
        crashData.SetPushState("rd");
      });
  if (!started) crashData.SetPushState("ex " + started.error().message);
}

void AnalyticsService::InitSocialLogin(const std::string& applicationId) {
  if (externalServices.socialLogin->IsInitialized()) return FetchDeferredLink();
  externalServices.socialLogin->Initialize(applicationId, [this] {
    if (externalServices.socialLogin->IsInitialized()) return FetchDeferredLink();
    Log::Info("The social log-in did not start");
  });
}

void AnalyticsService::FetchDeferredLink() {
  externalServices.socialLogin->ActivateApp();
  externalServices.socialLogin->FetchDeferredLink(
      [this](const std::optional<std::string>& link) { ParseLink(link.value_or("")); });
}

}  // namespace Plotvane
