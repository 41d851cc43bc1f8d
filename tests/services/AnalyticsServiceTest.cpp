#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include "DemoServer.h"
#include "RecordingCrashReports.h"
#include "RunFramesUntil.h"
#include "base/Log.h"
#include "services/AnalyticsService.h"
#include "services/PlayerIdentity.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct AnalyticsServiceTest : testing::Test {
  TemporaryFolder folder;
  LocalFileStore files{folder.path};
  Scheduler scheduler;
  RecordTypes types;
  RecordingCrashReports notes;
  ExternalServices externalServices;
  ServiceSettings settings;
  std::unique_ptr<AnalyticsService> analytics;

  AnalyticsServiceTest() {
    RegisterServiceRecords(types);
    Start();
  }
  void Start() {
    analytics.reset();
    analytics = std::make_unique<AnalyticsService>(scheduler, files, types, externalServices, settings,
                                                   "net.studio.game", notes.metadata);
  }
  /// What the file holds, as another program would find it after this one was killed.
  std::size_t Stored() const {
    using List = std::vector<std::shared_ptr<Data::AnalyticsData>>;
    const auto bytes = files.Read("anl.dat");
    return bytes ? BinarySerializer(types).Deserialize<List>(*bytes).value().size() : 0;
  }
  nlohmann::json Pending() { return nlohmann::json::parse(analytics->TakePendingAnalytics())["list"]; }
};

TEST(AnalyticsData, FreshIdsDiffer) {
  EXPECT_EQ(Data::ReviewAnalyticsData().id.size(), 8u);
  EXPECT_NE(Data::ReviewAnalyticsData().id, Data::ReviewAnalyticsData().id);
}

TEST_F(AnalyticsServiceTest, TenRecordsAreOneWriteASecondLater) {
  const auto file = folder.path / "usrdata" / "anl.dat";
  for (int i = 0; i < 10; ++i) {
    analytics->SendReview(i);
    scheduler.Step(0.9);
    EXPECT_FALSE(std::filesystem::exists(file));
  }
  EXPECT_TRUE(RunFramesUntil(
      scheduler, [&] { return Stored() == 10; }, 0.2));
  EXPECT_FALSE(std::filesystem::exists(file.native() + ".backup")) << "a second write";

  analytics->Remove({"unknown"});
  scheduler.Step(2);
  analytics.reset();
  EXPECT_FALSE(std::filesystem::exists(file.native() + ".backup")) << "nothing has changed";

  Start();
  analytics->SendReview(5);
  Start();
  EXPECT_EQ(Pending().size(), 11u) << "leaving the program doesn't lose the last second";
}

TEST_F(AnalyticsServiceTest, RecordsTellWhereTheReaderIs) {
  analytics->SendMetric("click", {"fb"});
  analytics->SetContext(2, 7, {{{"c1", "brave"}}});
  analytics->SendMetric("choice", {"c1"});
  analytics->SendMetric("choice", {"c1", "c2"});
  analytics->SendMetric("choice", {"c3"});
  analytics->SendAssetDownload(12, 3400);
  analytics->SendReview(4);
  auto list = Pending();
  std::vector<std::string> texts;
  for (auto& record : list) {
    EXPECT_THAT(record["id"].get<std::string>(), testing::MatchesRegex("[a-z0-9]{8}"));
    record.erase("id");
    texts.push_back(record.dump());
  }
  EXPECT_THAT(
      texts,
      ElementsAre(R"({"chapter_id":0,"episode_id":0,"key":"click","type":"metrics","value":"fb"})",
                  R"({"chapter_id":7,"episode_id":2,"key":"choice","type":"metrics","value":"brave"})",
                  R"({"chapter_id":7,"episode_id":2,"key":"choice","type":"metrics","value":"c1;c2"})",
                  R"({"chapter_id":7,"episode_id":2,"key":"choice","type":"metrics","value":"c3"})",
                  R"({"asset_num":12,"chapter_id":7,"episode_id":2,"ms":3400,"type":"asset_download"})",
                  R"({"star":4,"type":"review"})"));
}

TEST_F(AnalyticsServiceTest, TheTextStaysWithinItsLimitAndNeverBlocks) {
  analytics->SendMetric("story", {std::string(20000, 'x')});
  EXPECT_FALSE(analytics->HasPendingAnalytics()) << "it would keep all others waiting for ever";
  // In characters, not in bytes.
  std::string long3000;
  for (int i = 0; i < 3000; ++i) long3000 += "я";
  for (int i = 0; i < 4; ++i) analytics->SendMetric("story", {long3000});
  analytics->SendReview(1);
  EXPECT_EQ(Pending().size(), 3u) << "the small one behind waits too";
  analytics->DisableAnalytics();
  EXPECT_FALSE(analytics->HasPendingAnalytics());
}

TEST_F(AnalyticsServiceTest, OnlyAUsefulQueueIsReadAgain) {
  const auto store = [&](const auto& list) {
    files.Write("anl.dat", BinarySerializer(types).Serialize(list).value());
  };
  const auto record = [](const std::string& value) {
    auto metric = std::make_shared<Data::MetricsAnalyticsData>();
    metric->value = value;
    return metric;
  };
  using List = std::vector<std::shared_ptr<Data::AnalyticsData>>;
  store(List{record("a"), nullptr, record(std::string(20000, 'x'))});
  Start();
  EXPECT_EQ(Pending().size(), 1u);
  store(List{nullptr, record("a")});
  Start();
  EXPECT_FALSE(analytics->HasPendingAnalytics());
  store(std::string("no list"));
  Start();
  EXPECT_FALSE(analytics->HasPendingAnalytics());
  // So large that packing can't hide it.
  List many;
  for (int i = 0; i < 20000; ++i) many.push_back(record(Data::AnalyticsData::NewId(8)));
  store(many);
  Start();
  EXPECT_FALSE(analytics->HasPendingAnalytics());
}

TEST_F(AnalyticsServiceTest, LinksTellWhoSentThePlayer) {
  std::string logged;
  const auto usualSink = Log::SetSink([&](Log::Level, std::string_view message) { logged += message; });
  int asked = 0;
  externalServices.installReferrer = [&] {
    return ++asked > 1 ? std::optional<std::string>("store") : std::nullopt;
  };
  Start();
  EXPECT_EQ(analytics->GetReferrer(), "");
  EXPECT_EQ(analytics->GetReferrer(), "store");
  EXPECT_EQ(analytics->GetReferrer(), "store");
  EXPECT_EQ(asked, 2);
  for (const char* link : {"", "game://other?referrer=x", "game://referrer", "game://referrer?other=x"}) {
    analytics->ParseLink(link);
    EXPECT_EQ(analytics->GetReferrer(), "store") << link;
  }
  analytics->ParseLink("game://referrer?a=1&referrer=a%20b=c");
  EXPECT_EQ(analytics->GetReferrer(), "a b");
  EXPECT_EQ(logged, "");
  analytics->ParseLink("game://referrer?referrer=x&referrer=y");
  EXPECT_EQ(logged, "Error parsing deeplink: game://referrer?referrer=x&referrer=y");
  analytics->ParseLink("game://referrer?referrer");
  EXPECT_EQ(analytics->GetReferrer(), "store") << "asked again";
  Log::SetSink(usualSink);
}

TEST(AnalyticsServiceNames, TheStoreIsTheFourthPart) {
  EXPECT_EQ(AnalyticsService::StoreName("net.studio.game"), "googleplay");
  EXPECT_EQ(AnalyticsService::StoreName("net.studio.game.market"), "market");
  EXPECT_EQ(AnalyticsService::StoreName("net.studio.game.market.beta"), "market");
}

struct Outsiders : Attribution, PushMessaging, SocialLogin {
  std::vector<std::string> log;
  bool initialized = false;
  std::function<void(const std::string&)> onChecked;
  std::function<void()> onRegistered, onInitialized;

  Result<> Start(const std::string& key, const std::string& id, const std::string& store) override {
    log.push_back(key + " " + id + " " + store);
    return {};
  }
  Result<> SendEvent(const std::string& name, const std::map<std::string, std::string>& values) override {
    log.push_back(name);
    for (const auto& [key, value] : values) log.back() += " " + key + "=" + value;
    return {};
  }
  Result<> CheckDependencies(std::function<void(const std::string&)> checked) override {
    onChecked = std::move(checked);
    return {};
  }
  void Listen(std::function<void()> registered, std::function<void(const std::string&)>) override {
    onRegistered = std::move(registered);
  }
  void Subscribe(const std::string& topic, std::function<void()> onSubscribed) override {
    log.push_back(topic.substr(topic.find('.')));
    onSubscribed();
  }
  bool IsInitialized() const override { return initialized; }
  void Initialize(const std::string& id, std::function<void()> onFinished) override {
    log.push_back("social " + id);
    onInitialized = std::move(onFinished);
  }
  void FetchDeferredLink(std::function<void(std::optional<std::string>)> onFetched) override {
    onFetched("game://referrer?referrer=mia");
  }
};

TEST_F(AnalyticsServiceTest, TheServicesBesideItAreStartedAndTold) {
  const auto outsiders = std::make_shared<Outsiders>();
  externalServices.attribution = outsiders;
  externalServices.pushMessaging = outsiders;
  externalServices.socialLogin = outsiders;
  settings.attributionKey = "key";
  Start();
  EXPECT_FALSE(outsiders->onInitialized) << "without an id";
  settings.socialLoginId = "77";
  outsiders->log.clear();
  notes.values.clear();
  Start();
  outsiders->initialized = true;
  outsiders->onInitialized();
  EXPECT_EQ(analytics->GetReferrer(), "mia");
  outsiders->onChecked("Available");
  outsiders->onRegistered();
  outsiders->onChecked("UpdateRequired");
  analytics->SendLoginEvent();
  analytics->SendEpisodeCompleted("11");
  analytics->SendChapterCompleted("21");
  EXPECT_THAT(outsiders->log,
              ElementsAre("key net.studio.game googleplay", "social 77", ".allDevices.any", "af_login",
                          "g_episode_completed episodeid=11", "g_chapter_completed chapterid=21"));
  EXPECT_THAT(notes.values["push"], ElementsAre("in", "cw", "rd", "tr", "st", "cw", "er UpdateRequired"));
}

template <class Reply>
Task<> Keep(Task<Reply> call, std::optional<Reply>& reply) {
  reply = co_await call;
}

/// A reader on the sample's server, from one start of the program to the next.
TEST_F(AnalyticsServiceTest, TheServerGetsEveryRecordOnceFromTheSameAccount) {
  DemoServer server({"--files", SAMPLE_PACKAGE});
  const auto api = ApiSettings::Load(server.SettingsFile()).value();
  std::string logged;
  const auto usualSink = Log::SetSink([&](Log::Level, std::string_view message) { logged += message; });
  std::vector<std::string> identifiers;

  const auto logIn = [&](auto&& between) {
    Settings local(folder.path / "settings");
    const PlayerIdentity identity(local, files, *externalServices.gameServices, "", notes.metadata);
    identifiers = {identity.uuid, identity.guid};
    HttpClient http(scheduler, {.certificateAuthorityFile = api.certificateAuthority});
    ApiClient client(scheduler, http, api, {identity.uuid, identity.guid, "1.0"}, analytics.get());
    const auto wait = [&](auto call) {
      std::optional<decltype(call.await_resume())> reply;
      const auto task = scheduler.Start(Keep(std::move(call), reply));
      EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return reply.has_value(); }));
      EXPECT_TRUE(reply.value()) << "the call failed";
      return *reply;
    };
    between(client, wait);
    return wait(client.Login({}, api.packageName, analytics->GetReferrer(), "0", "phone", "NL"))
        ->userStatus->ruby;
  };

  analytics->SendMetric("click", {"gl_url"});
  const auto metric = Pending()[0]["id"].get<std::string>();
  const int rubies = logIn([&](ApiClient& client, const auto& wait) {
    wait(client.GetUserStatus());
    EXPECT_TRUE(analytics->HasPendingAnalytics()) << "only a log-in says what was received";
  });
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 2);
  EXPECT_THAT(server.Log(), HasSubstr(metric));
  EXPECT_FALSE(analytics->HasPendingAnalytics());

  // Something was bought, then the settings are wiped: the same purse is there.
  const int left = logIn([&](ApiClient& client, const auto& wait) {
    wait(client.LoadGameProgress(1, 11, 1, 1));
    wait(client.RequestLocalPurchase("glass", 1, 1, 11, 1));
  });
  EXPECT_LT(left, rubies);
  std::filesystem::remove(folder.path / "settings");
  Start();
  EXPECT_EQ(logIn([](auto&&...) {}), left);
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 2) << "nothing was sent again";

  Log::SetSink(usualSink);
  for (const std::string& secret : identifiers) EXPECT_THAT(logged, Not(HasSubstr(secret)));
}

}  // namespace
}  // namespace Plotvane
