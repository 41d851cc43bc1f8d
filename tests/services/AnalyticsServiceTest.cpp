/*
 * Tests the queue of analytics records, from the calls that add them to the file that keeps them
 * and the requests that carry them, as well as the referrer and the external services that
 * AnalyticsService starts. The fixture can close and restart the service on the same folder, which
 * shows what survives a restart. Time passes only when a test advances the scheduler. The last
 * test sends the records through a real client to the demo server and checks when they leave the
 * queue.
 */
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include "DemoServer.h"
#include "LogRecorder.h"
#include "RecordingCrashReports.h"
#include "TaskRunner.h"
#include "services/AnalyticsService.h"
#include "services/PlayerIdentity.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using RecordList = std::vector<std::shared_ptr<Data::AnalyticsData>>;

// The service is declared last and therefore destroyed first. It may still write its queue at that
// moment, so the folder, the file store and the record types must outlive it.
struct AnalyticsServiceTest : testing::Test, TaskRunner {
  TemporaryFolder folder;
  LocalFileStore files{folder.path};
  RecordTypes types;
  RecordingCrashReports crashReports;
  ExternalServices externalServices;
  ServiceSettings settings;
  std::unique_ptr<AnalyticsService> analytics;

  AnalyticsServiceTest() {
    // The types must be known before the service starts, because it needs them to read a stored
    // queue.
    RegisterServiceRecordTypes(types);
    StartProgram();
  }
  /// Simulates a start of the program. If it was running, it is closed before.
  void StartProgram() {
    // The old service must be gone before the new one is created. Assigning alone would construct
    // the new one first, and it would read the file before the old one had stored its last
    // records.
    analytics.reset();
    analytics = std::make_unique<AnalyticsService>(scheduler, files, types, externalServices, settings,
                                                   "net.studio.game", crashReports.metadata);
  }
  std::size_t CountStoredRecords() const {
    const auto bytes = files.Read("anl.dat");
    // A missing file counts as an empty queue, whereas a file that can't be decoded makes value()
    // fail instead of passing as 0 records.
    return bytes ? BinarySerializer(types).Deserialize<RecordList>(*bytes).value().size() : 0;
  }
  /// The records that the next request would contain.
  nlohmann::json PendingRecords() { return nlohmann::json::parse(analytics->TakePendingAnalytics())["list"]; }
};

TEST(AnalyticsData, HasUniqueIdByDefault) {
  EXPECT_EQ(Data::ReviewAnalyticsData().id.size(), 8u);
  EXPECT_NE(Data::ReviewAnalyticsData().id, Data::ReviewAnalyticsData().id);
}

TEST_F(AnalyticsServiceTest, StoresQueueOneSecondAfterLastChange) {
  const auto file = folder.path / "usrdata" / "anl.dat";
  // Ten changes 0.9 seconds apart take nine seconds in all, but each one restarts the wait of a
  // second, so nothing may be written yet.
  for (int i = 0; i < 10; ++i) {
    analytics->SendReview(i);
    scheduler.Step(0.9);
    EXPECT_FALSE(std::filesystem::exists(file)) << "must wait for a second without changes";
  }
  EXPECT_TRUE(RunFramesUntil(
      scheduler, [&] { return CountStoredRecords() == 10; }, 0.2));
  EXPECT_FALSE(std::filesystem::exists(file.native() + ".backup"))
      << "must write only once: the second write creates a backup";

  // Removing an id that isn't queued changes nothing. The two seconds and the closing that follow
  // are the two occasions on which a changed queue would be written.
  analytics->Remove({"unknown"});
  scheduler.Step(2);
  analytics.reset();
  EXPECT_FALSE(std::filesystem::exists(file.native() + ".backup")) << "must not write an unchanged queue";

  StartProgram();
  analytics->SendReview(5);
  // The scheduler hasn't run since the review was added, so only the closing of the service can
  // have stored it. Together with the ten earlier records this makes 11.
  StartProgram();
  EXPECT_EQ(PendingRecords().size(), 11u) << "closing the program must store the last record";
}

TEST_F(AnalyticsServiceTest, RecordsContainStoryPositionAndChoices) {
  // Sent before SetContext, so its record has 0 for both the episode and the chapter.
  analytics->SendMetric("click", {"fb"});
  // Sets episode 2 and chapter 7, and "brave" as the option taken for choice "c1". A single "c1"
  // is then recorded as "brave". Two values are joined to "c1;c2" without a lookup, and "c3" stays
  // as it is because no option is stored for it.
  analytics->SetContext(2, 7, {{{"c1", "brave"}}});
  analytics->SendMetric("choice", {"c1"});
  analytics->SendMetric("choice", {"c1", "c2"});
  analytics->SendMetric("choice", {"c3"});
  analytics->SendAssetDownload(12, 3400);
  analytics->SendReview(4);
  auto pendingRecords = PendingRecords();
  std::vector<std::string> records;
  for (auto& record : pendingRecords) {
    // Ids are random, so they are checked against a pattern and removed before the records are
    // compared as text.
    EXPECT_THAT(record["id"].get<std::string>(), testing::MatchesRegex("[a-z0-9]{8}"));
    record.erase("id");
    records.push_back(record.dump());
  }
  // The JSON library sorts the keys of an object by name, so the expected texts list them
  // alphabetically. The review has no story position.
  EXPECT_THAT(
      records,
      ElementsAre(R"({"chapter_id":0,"episode_id":0,"key":"click","type":"metrics","value":"fb"})",
                  R"({"chapter_id":7,"episode_id":2,"key":"choice","type":"metrics","value":"brave"})",
                  R"({"chapter_id":7,"episode_id":2,"key":"choice","type":"metrics","value":"c1;c2"})",
                  R"({"chapter_id":7,"episode_id":2,"key":"choice","type":"metrics","value":"c3"})",
                  R"({"asset_num":12,"chapter_id":7,"episode_id":2,"ms":3400,"type":"asset_download"})",
                  R"({"star":4,"type":"review"})"));
}

TEST_F(AnalyticsServiceTest, LimitsCharactersPerRequest) {
  analytics->SendMetric("story", {std::string(20000, 'x')});
  EXPECT_FALSE(analytics->HasPendingAnalytics()) << "a record that is too long would block the queue forever";
  // The limit counts characters, not bytes.
  std::string text;
  // The letter takes two bytes in UTF-8, so one text has 3,000 characters but 6,000 bytes. Three
  // texts make 9,000 characters or 18,000 bytes, and they must fit into one request.
  for (int i = 0; i < 3000; ++i) text += "я";
  for (int i = 0; i < 4; ++i) analytics->SendMetric("story", {text});
  analytics->SendReview(1);
  // The fourth text no longer fits. The short review behind it must wait too rather than overtake
  // it, so the result is 3 and not 4.
  EXPECT_EQ(PendingRecords().size(), 3u) << "records must be sent in order";
}

TEST_F(AnalyticsServiceTest, SendsNothingWhenDisabled) {
  analytics->SendReview(1);
  // Disabling must also hold back the review that is already in the queue.
  analytics->DisableAnalytics();
  EXPECT_FALSE(analytics->HasPendingAnalytics());
}

TEST_F(AnalyticsServiceTest, IgnoresInvalidRecordsAndFiles) {
  // Replaces the stored queue behind the service's back; the parameter is generic so that data of
  // a wrong type can be stored too. The running service must have no unsaved changes, or closing
  // it in StartProgram would overwrite the file.
  const auto storeQueue = [&](const auto& list) {
    files.Write("anl.dat", BinarySerializer(types).Serialize(list).value());
  };
  const auto record = [](const std::string& value) {
    auto metric = std::make_shared<Data::MetricsAnalyticsData>();
    metric->value = value;
    return metric;
  };
  storeQueue(RecordList{record("a"), nullptr, record(std::string(20000, 'x'))});
  StartProgram();
  EXPECT_EQ(PendingRecords().size(), 1u) << "must skip the null record and the long one";
  // The same null record has another effect here: after a valid first record it is merely skipped,
  // but in first place it makes the service ignore the whole file, including the valid record
  // behind it.
  storeQueue(RecordList{nullptr, record("a")});
  StartProgram();
  EXPECT_FALSE(analytics->HasPendingAnalytics()) << "must ignore a file whose first record is null";
  storeQueue(std::string("not a list"));
  StartProgram();
  EXPECT_FALSE(analytics->HasPendingAnalytics()) << "must ignore a file with another type of data";
  // Random ids can't be compressed much, so the file exceeds the size limit.
  RecordList many;
  // Each record has a random value and a random id of its own, together 16 characters, which makes
  // 320,000 random characters for the whole list.
  for (int i = 0; i < 20000; ++i) many.push_back(record(Data::AnalyticsData::NewId(8)));
  storeQueue(many);
  StartProgram();
  EXPECT_FALSE(analytics->HasPendingAnalytics());
}

TEST_F(AnalyticsServiceTest, GetsReferrerFromStoreOrDeepLink) {
  LogRecorder log;
  int storeRequests = 0;
  // The store knows the referrer only from the second request on.
  externalServices.installReferrer = [&] {
    ++storeRequests;
    return storeRequests > 1 ? std::optional<std::string>("store") : std::nullopt;
  };
  StartProgram();
  // The first request finds no referrer and must not be remembered as the final answer. The second
  // finds "store", which is kept, so the third call doesn't ask again and the count stays at 2.
  EXPECT_EQ(analytics->GetReferrer(), "");
  EXPECT_EQ(analytics->GetReferrer(), "store");
  EXPECT_EQ(analytics->GetReferrer(), "store");
  EXPECT_EQ(storeRequests, 2);
  // None of these links carries a referrer: they are empty, have another host, have no query or
  // lack the parameter. They must leave the known referrer alone.
  for (const char* link : {"", "game://other?referrer=x", "game://referrer", "game://referrer?other=x"}) {
    analytics->ParseLink(link);
    EXPECT_EQ(analytics->GetReferrer(), "store") << link;
  }
  analytics->ParseLink("game://referrer?a=1&referrer=a%20b=c");
  // The value is decoded, so "%20" becomes a space, and it ends at the second "=", which drops the
  // "c".
  EXPECT_EQ(analytics->GetReferrer(), "a b");
  EXPECT_THAT(log.messages, IsEmpty());
  analytics->ParseLink("game://referrer?referrer=x&referrer=y");
  // A parameter that occurs twice is an error that is logged with the link, not an exception for
  // the caller.
  EXPECT_THAT(log.messages, ElementsAre("Error parsing deeplink: game://referrer?referrer=x&referrer=y"));
  analytics->ParseLink("game://referrer?referrer");
  // With the referrer of the link gone, the answer comes from the store again.
  EXPECT_EQ(analytics->GetReferrer(), "store") << "a link without a value must clear the previous referrer";
}

TEST(AnalyticsServiceNames, StoreNameIsFourthPartOfApplicationId) {
  // An id with three parts has no store name, so the default applies. Parts after the fourth are
  // ignored.
  EXPECT_EQ(AnalyticsService::StoreName("net.studio.game"), "googleplay");
  EXPECT_EQ(AnalyticsService::StoreName("net.studio.game.market"), "market");
  EXPECT_EQ(AnalyticsService::StoreName("net.studio.game.market.beta"), "market");
}

// Plays three services in one object, so that their calls end up in one list and their order can
// be checked. Callbacks are mostly stored, and the test fires them when it wants the service to
// react.
struct FakeServices : Attribution, PushMessaging, SocialLogin {
  std::vector<std::string> calls;
  bool isInitialized = false;
  std::function<void(const Result<>&)> onChecked;
  std::function<void()> onRegistered, onInitialized;

  Result<> Start(const std::string& key, const std::string& id, const std::string& store) override {
    calls.push_back(key + " " + id + " " + store);
    return {};
  }
  Result<> SendEvent(const std::string& name, const std::map<std::string, std::string>& values) override {
    calls.push_back(name);
    // A map is iterated in the order of its keys, so the recorded text doesn't depend on the order
    // in which values were added.
    for (const auto& [key, value] : values) calls.back() += " " + key + "=" + value;
    return {};
  }
  Result<> StartAvailabilityCheck(std::function<void(const Result<>&)> checked) override {
    onChecked = std::move(checked);
    return {};
  }
  void Listen(std::function<void()> registered, std::function<void(const std::string&)>) override {
    onRegistered = std::move(registered);
  }
  void Subscribe(const std::string& topic, std::function<void()> onSubscribed) override {
    // Keeps the topic from its first dot on, so the tests don't depend on the part before it. A
    // topic without a dot would make substr throw.
    calls.push_back(topic.substr(topic.find('.')));
    onSubscribed();
  }
  bool IsInitialized() const override { return isInitialized; }
  void Initialize(const std::string& id, std::function<void()> onFinished) override {
    calls.push_back("social " + id);
    onInitialized = std::move(onFinished);
  }
  void FetchDeferredDeepLink(std::function<void(std::optional<std::string>)> onFetched) override {
    // Answers at once with a link, which the service must treat like one that the player has
    // opened.
    onFetched("game://referrer?referrer=mia");
  }
};

TEST_F(AnalyticsServiceTest, InitializesExternalServicesAndSendsEvents) {
  const auto services = std::make_shared<FakeServices>();
  externalServices.attribution = services;
  externalServices.pushMessaging = services;
  externalServices.socialLogin = services;
  settings.attributionKey = "key";
  StartProgram();
  // The callback is set only by Initialize, so an empty one proves that the social login wasn't
  // started.
  EXPECT_FALSE(services->onInitialized) << "must not use the social login without an id";
  settings.socialLoginId = "77";
  // Drops what the first start recorded, so that the lists below describe the second start alone.
  services->calls.clear();
  crashReports.values.clear();
  StartProgram();
  // Initialize merely stored its callback, so the test sets the flag and then reports the end of
  // the initialization itself.
  services->isInitialized = true;
  services->onInitialized();
  EXPECT_EQ(analytics->GetReferrer(), "mia");
  services->onChecked({});
  services->onRegistered();
  // The same callback is fired a second time, now with an error, so that one start covers both the
  // successful and the failed check.
  services->onChecked(Fail("UpdateRequired"));
  analytics->SendLoginEvent();
  analytics->SendEpisodeCompleted("11");
  analytics->SendChapterCompleted("21");
  EXPECT_THAT(services->calls,
              ElementsAre("key net.studio.game googleplay", "social 77", ".allDevices.any", "af_login",
                          "g_episode_completed episodeid=11", "g_chapter_completed chapterid=21"));
  EXPECT_THAT(crashReports.values["push"],
              ElementsAre("in", "cw", "rd", "tr", "st", "cw", "er UpdateRequired"));
}

TEST_F(AnalyticsServiceTest, RestartDoesNotResendEventsOrChangeAccount) {
  DemoServer server({"--files", SAMPLE_PACKAGE});
  const auto api = ApiSettings::Load(server.SettingsFile()).value();
  LogRecorder log;
  std::vector<std::string> secretIds;

  // Starts a client, sends other requests and then the login. Returns the number of rubies.
  const auto logIn = [&](auto&& sendOtherRequests) {
    // Settings, identity and client are created anew for each login, as after a restart, but they
    // use the same folder. What they share between logins must therefore come from the files.
    Settings localSettings(folder.path / "settings");
    const PlayerIdentity identity(localSettings, files, *externalServices.gameServices, "",
                                  crashReports.metadata);
    secretIds = {identity.uuid, identity.guid};
    HttpClient http(scheduler, {.certificateAuthorityFile = api.certificateAuthority});
    // The client takes the service that is current at this moment, since StartProgram replaces it
    // between logins.
    ApiClient client(scheduler, http, api, {identity.uuid, identity.guid, "1.0"}, analytics.get());
    sendOtherRequests(client);
    return AwaitSuccess(client.Login({}, api.packageName, analytics->GetReferrer(), "0", "phone", "NL"))
        .userStatus->ruby;
  };

  analytics->SendMetric("click", {"gl_url"});
  // Reading the pending records doesn't remove them, so the same record is still there for the
  // requests below.
  const auto recordId = PendingRecords()[0]["id"].get<std::string>();
  const int initialRubies = logIn([&](ApiClient& client) {
    AwaitSuccess(client.GetUserStatus());
    EXPECT_TRUE(analytics->HasPendingAnalytics()) << "only the login's response acknowledges records";
  });
  // The record went out with the status request, stayed in the queue and went out again with the
  // login, which makes two requests.
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 2);
  EXPECT_THAT(server.FetchLog(), HasSubstr(recordId));
  EXPECT_FALSE(analytics->HasPendingAnalytics());

  // After the settings were deleted, the player still has the same account: the purchase remains paid.
  const int remainingRubies = logIn([&](ApiClient& client) {
    AwaitSuccess(client.LoadGameProgress(1, 11, 1, 1));
    AwaitSuccess(client.RequestLocalPurchase("glass", 1, 1, 11, 1));
  });
  // Makes sure that the purchase did cost something. Otherwise the equal balance after the restart
  // would not show that the account is the same.
  EXPECT_LT(remainingRubies, initialRubies);
  std::filesystem::remove(folder.path / "settings");
  StartProgram();
  EXPECT_EQ(logIn([](ApiClient&) {}), remainingRubies);
  // The count of 2 from the first login hasn't grown, although two more logins and a restart of
  // the service followed.
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 2) << "records must not be sent again";

  // The ids identify the player's account, so they must not appear in any log message. The list
  // holds those of the last login.
  for (const std::string& secret : secretIds) EXPECT_THAT(log.messages, Each(Not(HasSubstr(secret))));
}

}  // namespace
}  // namespace Plotvane
