#include <gmock/gmock.h>

#include "DemoServer.h"
#include "LogRecorder.h"
#include "TaskRunner.h"
#include "TestServer.h"
#include "api/ApiClient.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

/// Fixture whose frames take a second of simulated time, which shortens the delays before retries.
struct ApiClientTest : testing::Test, TaskRunner {
  /// Starting a server takes long, so all tests use the same one.
  static inline std::unique_ptr<DemoServer> sharedServer;
  static void SetUpTestSuite() {
    sharedServer = std::make_unique<DemoServer>(std::vector<std::string>{"--files", SAMPLE_PACKAGE});
  }
  static void TearDownTestSuite() { sharedServer.reset(); }

  DemoServer& server = *sharedServer;
  const ApiSettings settings = ApiSettings::Load(server.SettingsFile()).value();
  HttpClient http{scheduler, {.certificateAuthorityFile = settings.certificateAuthority}};
  ApiClient client{scheduler, http, settings, Identity()};

  LogRecorder log;

  ApiClientTest() : TaskRunner(1) { server.SendControlRequest("reset"); }
  ~ApiClientTest() override {
    for (const std::string& secret : {Identity().username, Identity().password, settings.clientSecret}) {
      EXPECT_THAT(log.messages, Each(Not(HasSubstr(secret))));
    }
  }

  bool HasLogged(const std::string& text) {
    return std::ranges::any_of(
        log.messages, [&](const std::string& message) { return message.find(text) != message.npos; });
  }
  static ApiClient::Identity Identity() {
    // Each test has its own account.
    const char* testName = testing::UnitTest::GetInstance()->current_test_info()->name();
    return {.username = testName, .password = "91ab", .appVersion = "1.2"};
  }
};

TEST_F(ApiClientTest, StoresProgressAndPurchasesOnServer) {
  const auto login = AwaitSuccess(client.Login({}, settings.packageName, {}, "0", "Zoë's\nphone", "NL"));
  EXPECT_EQ(login.dramaInfo->drama_id, 1);
  EXPECT_EQ(login.userStatus->ruby, 35);
  EXPECT_EQ(login.languageEntries->size(), 3u);

  AwaitSuccess(client.SetLanguage(2));
  const auto texts = AwaitSuccess(client.DownloadI18N(2));
  EXPECT_FALSE(texts.i18nTable->i18n->empty());

  auto progress = AwaitSuccess(client.LoadGameProgress(1, 11, 1, 1));
  EXPECT_EQ(progress.userStatus->ticket, 5);
  EXPECT_TRUE(progress.progressRecords->empty());
  EXPECT_EQ(progress.purchasedLocalProducts->at(0)->purchased_num, 0);

  const ApiClient::ProgressPosition position{.dramaId = 1,
                                             .episodeId = 11,
                                             .storyId = 1,
                                             .chapterId = 1,
                                             .commandId = 7,
                                             .saveSlot = 1,
                                             .data = "{}"};
  AwaitSuccess(client.SaveGameProgress(position, "Mia", 0.5f, 1));
  EXPECT_EQ(AwaitSuccess(client.EndChapter(position)).chapterEndBonus->bonus->ruby, 2);
  EXPECT_EQ(AwaitSuccess(client.EndChapter(position)).chapterEndBonus, std::nullopt);

  EXPECT_EQ(AwaitSuccess(client.RequestLocalPurchase("glass", 1, 1, 11, 1)).userStatus->ruby, 25);
  const auto exchange = AwaitSuccess(client.RequestExchange(1, 1, 2, 10));
  EXPECT_EQ(exchange.userStatus->ruby, 15);
  EXPECT_EQ(exchange.userStatus->ticket, 6);
  EXPECT_THAT(AwaitFailure(client.RequestExchange(1, 1, 2, 11)).message, HasSubstr("Error"));

  for (const char* code : {"010001", "050007", "050008", "050004", "050017", "080002", "060004"}) {
    EXPECT_GT(server.CountInLog(std::string(R"("id":")") + code), 0) << code;
  }

  // The server still has the account after a restart.
  server.Stop();
  server.Start();
  ApiClient newClient(scheduler, http, settings, Identity());
  progress = AwaitSuccess(newClient.LoadGameProgress(1, 11, 1, 1));
  EXPECT_EQ(progress.progressRecords->at(0)->command_id, 7);
  EXPECT_EQ(progress.progressRecords->at(0)->point, 0);
  EXPECT_EQ(progress.dramaNicknames->at(0)->nickname, "Mia");
  EXPECT_EQ(progress.purchasedLocalProducts->at(0)->purchased_num, 1);
}

TEST_F(ApiClientTest, SendsRequiredHeadersAndReusesToken) {
  AwaitSuccess(client.Login({}, "gull-rock", {}, "0", "Zoë's\nphone", "NL"));
  AwaitSuccess(client.SaveGameProgress({.dramaId = 1, .chapterId = 3}, {}, 0.5f, 1));
  AwaitSuccess(client.SendGenericCommand(1, 2, 3, "tap", {{"desc", 1}, {"count", -4}}));
  const std::string serverLog = server.FetchLog();
  EXPECT_EQ(server.CountInLog("token"), 1);
  for (const char* header : {"X-versionCheck=1", "X-appVersion=1.2", "X-osType=2", "X-countryCode=NL",
                             "X-deviceName=Zoë's\nphone", "X-appType=1", "X-packagename=gull-rock"}) {
    EXPECT_THAT(serverLog, HasSubstr(header));
  }
  EXPECT_THAT(serverLog, HasSubstr(R"("chapter_id":"3","command_id":"0","point":"2")"));
  EXPECT_THAT(serverLog, HasSubstr(R"("systemvol":"0.5","appvol":"1")"));
  EXPECT_THAT(
      serverLog,
      HasSubstr(
          R"([{"id":"011003","drama_id":"1","episode_id":"2","chapter_id":"3","desc":"tap","count":"-4"}])"));
}

TEST_F(ApiClientTest, FailsAndReportsErrorIfServerRespondsWithErrorStatus) {
  const std::pair<const char*, const char*> statuses[] = {
      {"2", "X_RESPONSE_STATUS: Error"},       {"3", "X_RESPONSE_STATUS: ForceUpdate"},
      {"4", "X_RESPONSE_STATUS: AuthFailed"},  {"100", "X_RESPONSE_STATUS: Maintenance"},
      {"5", "Incorrect X_RESPONSE_STATUS: 5"}, {"1x", "Incorrect X_RESPONSE_STATUS: 1x"}};
  for (const auto& [status, message] : statuses) {
    // After status 4 the client requests a new token and tries again. The second attempt must fail too.
    const int faults = status == std::string("4") ? 2 : 1;
    server.InjectFault("api", "status", status, faults);
    EXPECT_EQ(AwaitFailure(client.GetUserStatus()).message, message);
    EXPECT_TRUE(Await(client.GetUserStatus())) << "after status " << status;
  }
  // An error report can contain a save that isn't valid UTF-8.
  server.InjectFault("api", "status", "2");
  EXPECT_FALSE(Await(client.SaveGameProgress({.data = "a\xFF"}, {}, 1, 1)));
  EXPECT_EQ(server.CountInLog("token"), 3);
  // Only status 2 is reported to the server.
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return server.CountInLog("011004") == 2; }));
  EXPECT_THAT(server.FetchLog(), HasSubstr(R"("request":"[{\"id\":\"050001\")"));

  // A client can be destroyed while it sends a report.
  {
    ApiClient destroyedClient(scheduler, http, settings, Identity());
    server.InjectFault("api", "status", "2");
    EXPECT_FALSE(Await(destroyedClient.GetUserStatus()));
  }
  scheduler.Step(1);
  AwaitSuccess(client.GetUserStatus());
}

TEST_F(ApiClientTest, CallsHandlersForForcedUpdateAndMaintenance) {
  std::vector<std::string> handled;
  client.forceUpdateHandler = [&] { handled.push_back("update"); };
  client.maintenanceHandler = [&](int endTime, const ApiClient::OptionalText& linkEn,
                                  const ApiClient::OptionalText& linkRu) {
    handled.push_back(std::to_string(endTime) + linkEn.value_or("-") + linkRu.value_or("-"));
  };
  server.InjectFault("api", "status", "3");
  EXPECT_TRUE(AwaitFailure(client.GetUserStatus()).wasShownToPlayer);
  server.InjectFault("api", "status", "100", 2);
  server.InjectFault("api", "header", "X-MaintenanceTill: 1900000000");
  server.InjectFault("api", "header", "X-MaintenanceFb: here");
  EXPECT_TRUE(AwaitFailure(client.GetUserStatus()).wasShownToPlayer);
  EXPECT_TRUE(AwaitFailure(client.GetUserStatus()).wasShownToPlayer);
  EXPECT_THAT(handled, ElementsAre("update", "1900000000here-", "0--"));
}

TEST_F(ApiClientTest, RetriesFailedRequestsWithBackoff) {
  // The first token request fails, then every request with a token.
  TestServer<> failing;
  std::atomic<int> attempts = 0;
  std::atomic<bool> hasToken = false;
  failing.routes.Post("/token", [&](const httplib::Request&, httplib::Response& response) {
    hasToken = attempts > 0;
    if (!hasToken) ++attempts;
    response.set_content(
        hasToken ? R"({"token_type": "", "expires_in": "9", "access_token": "t", "refresh_token": null})"
                 : R"({"error": "busy"})",
        "application/json");
  });
  failing.routes.Post("/api", [&](const httplib::Request&, httplib::Response& response) {
    ++attempts;
    response.status = 500;
  });
  HttpClient http(scheduler);
  ApiClient client(scheduler, http, {.apiUrl = failing.Url("/api"), .tokenUrl = failing.Url("/token")},
                   Identity());

  // Runs frames without advancing the simulated time.
  const auto becomesTrue = [&](auto condition) { return RunFramesUntil(scheduler, condition, 0); };
  const auto response = StartTask(scheduler, client.GetUserStatus());
  for (int expectedAttempts = 1; expectedAttempts < 6; ++expectedAttempts) {
    const int delay = 1 << (expectedAttempts - 1);
    const std::string message = "retrying in " + std::to_string(delay) + " s";
    EXPECT_TRUE(becomesTrue([&] { return HasLogged(message); })) << message;
    scheduler.Step(delay - 0.01);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(attempts, expectedAttempts) << "must wait " << delay << " s";
    scheduler.Step(0.02);
    EXPECT_TRUE(becomesTrue([&] { return attempts > expectedAttempts; }))
        << "must retry after " << delay << " s";
  }
  EXPECT_TRUE(becomesTrue([&] { return response->has_value(); }));
  EXPECT_THAT(response->value().error().message, HasSubstr("500"));
}

TEST_F(ApiClientTest, SucceedsAfterServerOutageAndExpiredToken) {
  server.Stop();
  const auto response = StartTask(scheduler, client.GetUserStatus());
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return HasLogged("retrying"); }));
  server.Start();
  ASSERT_TRUE(RunFramesUntil(
      scheduler, [&] { return response->has_value(); }, 1));
  EXPECT_TRUE(response->value()) << response->value().error().message;

  // HTTP status 401 means that the token has expired.
  server.SendControlRequest("forget-tokens");
  server.InjectFault("api", "http", "401");
  AwaitSuccess(client.GetUserStatus());
  EXPECT_EQ(server.CountInLog("token"), 2);
}

TEST_F(ApiClientTest, SendsNothingToUntrustedServer) {
  // The other server's certificate authority has the same name but another key.
  const DemoServer otherServer;
  const std::string authority = ApiSettings::Load(otherServer.SettingsFile())->certificateAuthority;
  HttpClient httpWithOtherAuthority{scheduler, {.certificateAuthorityFile = authority}};
  ApiClient client(scheduler, httpWithOtherAuthority, settings, Identity());
  EXPECT_EQ(AwaitFailure(client.GetUserStatus()).message, "Oauth failed");
  EXPECT_THAT(log.messages, Contains(HasSubstr("SSL")));
  EXPECT_EQ(server.FetchLog(), "");
}

TEST_F(ApiClientTest, FailsForInvalidResponses) {
  const std::pair<const char*, const char*> responses[] = {
      {"C0", ""},
      {"", "unexpected end of data within a value"},
      {"81A6303530303031DFFFFFFFFF", "unexpected end of data within a value"},
      {"81A6303530303031A178", "expected a map at byte 8"}};
  for (const auto& [body, reason] : responses) {
    server.InjectFault("api", "body", body);
    EXPECT_EQ(AwaitFailure(client.GetUserStatus()).message,
              std::string("Error: unable to decode server response: ") + reason);
  }
  server.InjectFault("api", "body", "80");
  EXPECT_THAT(AwaitFailure(client.Login({}, "gull-rock", {}, "0", "", "")).message, HasSubstr("no story"));
  // A truncated response counts as a connection failure, so the request is sent again.
  const int requestsBefore = server.CountInLog("api ");
  server.InjectFault("api", "cut");
  AwaitSuccess(client.GetUserStatus());
  EXPECT_EQ(server.CountInLog("api "), requestsBefore + 2);
}

TEST_F(ApiClientTest, DoesNotRetryPaymentsThatMayHaveBeenProcessed) {
  const auto buy = [](ApiClient& client) { return client.RequestLocalPurchase("glass", 1, 1, 11, 1); };

  // The response is lost, corrupt or incomplete.
  const std::pair<const char*, const char*> faults[] = {
      {"cut", ""}, {"body", "C1"}, {"body", "80"}, {"http", "502"}, {"status", "5"}};
  int expectedRequests = 0;
  for (const auto& [fault, value] : faults) {
    const std::string username = fault + std::string(value);
    ApiClient newPlayer(scheduler, http, settings, {.username = username, .password = "91ab"});
    server.InjectFault("api", fault, value);
    ++expectedRequests;
    EXPECT_TRUE(AwaitFailure(buy(newPlayer)).mayHaveBeenProcessed) << fault << " " << value;
    EXPECT_EQ(server.CountInLog("080002"), expectedRequests) << fault << " " << value;
  }

  // If the server rejects the payment, it wasn't processed. If it rejects the token, the payment is sent
  // again.
  server.InjectFault("api", "status", "2");
  EXPECT_FALSE(AwaitFailure(buy(client)).mayHaveBeenProcessed);
  server.SendControlRequest("forget-tokens");
  AwaitSuccess(buy(client));
  server.InjectFault("api", "http", "401");
  server.InjectFault("token", "http", "503");
  AwaitSuccess(buy(client));

  const std::pair<const char*, std::function<bool()>> otherPayments[] = {
      {"060004", [&] { return AwaitFailure(client.RequestExchange(1, 1, 2, 10)).mayHaveBeenProcessed; }},
      {"013001", [&] { return AwaitFailure(client.RequestMinigameStart()).mayHaveBeenProcessed; }},
      {"050009", [&] { return AwaitFailure(client.RestartChapter(1, 11, 1, 1)).mayHaveBeenProcessed; }},
      {"050008", [&] {
         return AwaitFailure(client.LoadGameProgress(1, 11, 2, 1, RetryPolicy::OnlyIfUnsent))
             .mayHaveBeenProcessed;
       }}};
  for (const auto& [code, mayHaveBeenProcessed] : otherPayments) {
    const int requestsBefore = server.CountInLog(code);
    server.InjectFault("api", "cut");
    EXPECT_TRUE(mayHaveBeenProcessed()) << code;
    EXPECT_EQ(server.CountInLog(code), requestsBefore + 1) << code << " must not be sent again";
  }
}

TEST(ApiSettingsTest, RejectsUnencryptedUrls) {
  const TemporaryFolder folder;
  const auto load = [&](const std::string& api, const std::string& token) {
    const std::string text =
        R"({"apiUrl": ")" + api + R"(", "tokenUrl": ")" + token + R"(", "certificateAuthority": "a.pem"})";
    EXPECT_FALSE(Files::Write(folder.path / "server.json", AsBytes(text)));
    return ApiSettings::Load(folder.path / "server.json");
  };
  EXPECT_FALSE(load("http://a/api", "https://a/token"));
  EXPECT_FALSE(load("https://a/api", "http://a/token"));
  EXPECT_FALSE(load("https://a/api", ""));
  EXPECT_EQ(load("https://a/api", "https://a/token").value().certificateAuthority, folder.path / "a.pem");
  EXPECT_FALSE(ApiSettings::Load(folder.path / "missing.json"));
}

TEST(ApiTransportTest, AbortsSlowResponseAfterTimeLimit) {
  // The response never ends, but never stalls either.
  TestServer<> server;
  server.routes.Post("/token", [](const httplib::Request&, httplib::Response& response) {
    response.set_chunked_content_provider("text/plain", [](std::size_t, httplib::DataSink& sink) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      return sink.write(" ", 1);
    });
  });
  TaskRunner tasks;
  HttpClient http(tasks.scheduler);
  ApiTransport transport(tasks.scheduler, http, {.tokenUrl = server.Url("/token")}, "", "", 1);
  transport.timeLimit = std::chrono::milliseconds(300);
  EXPECT_EQ(tasks.Await(transport.SendRequest({}, {})).status, ApiStatus::AuthFailed);
  EXPECT_LT(tasks.scheduler.TimeInSeconds(), 1) << "must not retry when the time is over";
}

TEST(ApiTransportTest, ServerClockIsCorrectIfResponseIsProcessedLate) {
  struct StoppedClock : Clock {
    Time Now() const override { return {}; }
  } deviceClock;
  ServerClock serverClock(deviceClock);
  TestServer<> server;
  server.routes.Post("/token", [](const httplib::Request&, httplib::Response& response) {
    response.set_header("Date", "Thu, 01 Jan 2026 00:00:00 GMT");
  });
  Scheduler scheduler;
  HttpClient http(scheduler);
  ApiTransport transport(scheduler, http, {.tokenUrl = server.Url("/token")}, "", "", 1, &serverClock);
  const auto outcome = StartTask(scheduler, transport.SendRequest({}, {}));

  EXPECT_TRUE(scheduler.WaitForWork(std::chrono::steady_clock::now() + std::chrono::minutes(1)));
  constexpr std::chrono::milliseconds delay(50);
  std::this_thread::sleep_for(delay);
  scheduler.Step(0);
  const std::chrono::sys_days sentTime = std::chrono::year(2026) / 1 / 1;
  EXPECT_GE(serverClock.Now(), sentTime + delay);
}

TEST_F(ApiClientTest, LogsTokenErrorsWithoutPassword) {
  TestServer<> server;
  server.routes.Post("/token", [](const httplib::Request& request, httplib::Response& response) {
    response.set_content(R"({"error": ")" + request.body + R"("})", "application/json");
  });
  HttpClient http(scheduler);
  ApiClient client(scheduler, http, {.tokenUrl = server.Url("/token"), .clientSecret = settings.clientSecret},
                   Identity());
  EXPECT_FALSE(Await(client.GetUserStatus()));
  EXPECT_THAT(log.messages, Contains(HasSubstr("Oauth error")));
}

TEST(DemoServer, ListsAndServesFilesOfStoryFolder) {
  TemporaryFolder story;
  const std::string key(32, 'k'), hash = Md5Hex(AsBytes("sea"));
  ASSERT_FALSE(Files::Write(story.path / "en.xml", AsBytes("<manifest/>")));
  ASSERT_FALSE(Files::Write(story.path / hash, AsBytes("sea")));
  DemoServer server({"--files", story.path, "--key", key});
  TaskRunner tasks;
  const ApiSettings settings = ApiSettings::Load(server.SettingsFile()).value();
  HttpClient http{tasks.scheduler, {.certificateAuthorityFile = settings.certificateAuthority}};
  ApiClient client(tasks.scheduler, http, settings, {.username = "a", .password = "b", .appVersion = "1"});

  const auto list = tasks.AwaitSuccess(client.DownloadResourcesList(1, "gull-rock", {hash, "unknown"}));
  const auto files = Records::NonNullElements(list.resourceFileEntries);
  ASSERT_EQ(files.size(), 1u);
  EXPECT_EQ(files[0].hash, hash);

  std::vector<std::string> receivedHashes;
  const auto storeHash = [&](HttpResponse response) {
    receivedHashes.push_back(response.Header("x-amz-meta-customhash").value_or(""));
  };
  const HttpHeader keyHeader{"x-amz-server-side-encryption-customer-key", ToBase64(AsBytes(*files[0].key))};
  // The first request gets a wrong hash. The last one is refused, because it has no key.
  server.InjectFault("files", "hash");
  for (const auto& headers : {std::vector{keyHeader}, {keyHeader}, {}}) {
    const std::size_t responsesBefore = receivedHashes.size();
    http.Send({.url = *files[0].url, .headers = headers}, storeHash);
    ASSERT_TRUE(RunFramesUntil(tasks.scheduler, [&] { return receivedHashes.size() > responsesBefore; }));
  }
  EXPECT_THAT(receivedHashes, ElementsAre(std::string(32, '0'), hash, ""));
}

struct FakeAnalyticsSink : ApiClient::IAnalyticsSink {
  std::vector<std::string> ids{"a1", "b2"};
  bool enabled = true;
  bool HasPendingAnalytics() const override { return enabled && !ids.empty(); }
  std::string TakePendingAnalytics() override { return R"({"list":[{"id":"a1"},{"id":"b2"}]})"; }
  void Remove(const std::vector<std::string>& acknowledged) override {
    for (const std::string& id : acknowledged) std::erase(ids, id);
  }
  void DisableAnalytics() override { enabled = false; }
};

TEST_F(ApiClientTest, ResendsAnalyticsUntilAcknowledged) {
  FakeAnalyticsSink sink;
  ApiClient client(scheduler, http, settings, Identity(), &sink);
  const auto login = [&] { return client.Login({}, "gull-rock", {}, "0", "", ""); };

  // A log-in that is canceled before it was sent must not keep later requests from sending the records.
  StartTask(scheduler, login());
  scheduler.StopAll();

  // Only one of two simultaneous requests contains the records. They stay in the queue if it fails.
  server.InjectFault("api", "status", "5", 2);
  const auto firstResponse = StartTask(scheduler, client.GetUserStatus());
  EXPECT_FALSE(Await(login()));
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return firstResponse->has_value(); }));
  EXPECT_EQ(sink.ids.size(), 2u);
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 1);

  AwaitSuccess(login());
  EXPECT_TRUE(sink.ids.empty());
  sink.ids = {"c3"};
  // With this header the server asks the client to stop sending analytics.
  server.InjectFault("api", "header", "X-analytics: 0");
  AwaitSuccess(client.RequestTicketRefill());
  EXPECT_FALSE(sink.enabled);
  AwaitSuccess(client.GetUserStatus());
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 2);
}

}  // namespace
}  // namespace Plotvane
