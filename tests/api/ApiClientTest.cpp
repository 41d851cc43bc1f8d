#include <gmock/gmock.h>

#include "DemoServer.h"
#include "TestServer.h"
#include "api/ApiClient.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

template <class T>
Task<> Keep(Task<T> call, std::optional<T>& result) {
  result = co_await call;
}

struct ApiClientTest : testing::Test {
  static inline std::unique_ptr<DemoServer> shared;
  static void SetUpTestSuite() {
    shared = std::make_unique<DemoServer>(std::vector<std::string>{"--files", SAMPLE_PACKAGE});
  }
  static void TearDownTestSuite() { shared.reset(); }

  DemoServer& server = *shared;
  Scheduler scheduler;
  const ApiSettings settings = ApiSettings::Load(server.SettingsFile()).value();
  HttpClient http{scheduler, {.certificateAuthorityFile = settings.certificateAuthority}};
  ApiClient client{scheduler, http, settings, Identity()};

  std::string logged;
  const Log::Sink usualSink =
      Log::SetSink([this](Log::Level, std::string_view message) { logged.append(message).append("\n"); });

  ApiClientTest() { server.Control("reset"); }
  ~ApiClientTest() override {
    Log::SetSink(usualSink);
    for (const std::string& secret : {Identity().username, Identity().password, settings.clientSecret}) {
      EXPECT_THAT(logged, Not(HasSubstr(secret)));
    }
  }

  static ApiClient::Identity Identity() {
    // Every test has its own player.
    const char* name = testing::UnitTest::GetInstance()->current_test_info()->name();
    return {.username = name, .password = "91ab", .appVersion = "1.2"};
  }
  /// Time passes quickly while the answer is awaited.
  template <class Response>
  Result<Response> Wait(
      Task<Result<Response>> call, const std::function<void()>& eachFrame = [] {}, double frameTime = 1) {
    std::optional<Result<Response>> reply;
    scheduler.Start(Keep(std::move(call), reply));
    EXPECT_TRUE(RunFramesUntil(scheduler, [&] {
      scheduler.Step(frameTime);
      eachFrame();
      return reply.has_value();
    }));
    return reply.value_or(Fail("no answer"));
  }
};

TEST_F(ApiClientTest, APlayerReadsAndBuys) {
  const auto login = Wait(client.Login({}, settings.packageName, {}, "0", "Zoë's\nphone", "NL"));
  ASSERT_TRUE(login) << login.error().message;
  EXPECT_EQ(login->dramaInfo->drama_id, 1);
  EXPECT_EQ(login->userStatus->ruby, 35);
  EXPECT_EQ(login->languageEntries->size(), 3u);

  EXPECT_TRUE(Wait(client.SetLanguage(2)));
  const auto texts = Wait(client.DownloadI18N(2));
  EXPECT_FALSE(texts->i18nTable->i18n->empty());

  auto progress = Wait(client.LoadGameProgress(1, 11, 1, 1));
  EXPECT_EQ(progress->userStatus->ticket, 5);
  EXPECT_TRUE(progress->progressRecords->empty());
  EXPECT_EQ(progress->purchasedLocalProducts->at(0)->purchased_num, 0);

  const ApiClient::ProgressPosition position{.dramaId = 1,
                                             .episodeId = 11,
                                             .storyId = 1,
                                             .chapterId = 1,
                                             .commandId = 7,
                                             .saveSlot = 1,
                                             .data = "{}"};
  EXPECT_TRUE(Wait(client.SaveGameProgress(position, "Mia", 0.5f, 1)));
  EXPECT_EQ(Wait(client.EndChapter(position))->chapterEndBonus->bonus->ruby, 2);
  EXPECT_EQ(Wait(client.EndChapter(position))->chapterEndBonus, std::nullopt);

  EXPECT_EQ(Wait(client.RequestLocalPurchase("glass", 1, 1, 11, 1))->userStatus->ruby, 25);
  const auto exchange = Wait(client.RequestExchange(1, 1, 2, 10));
  EXPECT_EQ(exchange->userStatus->ruby, 15);
  EXPECT_EQ(exchange->userStatus->ticket, 6);
  EXPECT_THAT(Wait(client.RequestExchange(1, 1, 2, 11)).error().message, HasSubstr("Error"));

  for (const char* code : {"010001", "050007", "050008", "050004", "050017", "080002", "060004"}) {
    EXPECT_GT(server.CountInLog(std::string(R"("id":")") + code), 0) << code;
  }

  // The account outlives the server and the install's memory of it.
  server.Stop();
  server.Start();
  ApiClient later(scheduler, http, settings, Identity());
  progress = Wait(later.LoadGameProgress(1, 11, 1, 1));
  ASSERT_TRUE(progress) << progress.error().message;
  EXPECT_EQ(progress->progressRecords->at(0)->command_id, 7);
  EXPECT_EQ(progress->progressRecords->at(0)->point, 0);
  EXPECT_EQ(progress->dramaNicknames->at(0)->nickname, "Mia");
  EXPECT_EQ(progress->purchasedLocalProducts->at(0)->purchased_num, 1);
}

TEST_F(ApiClientTest, CallsCarryTheirHeadersAndOneToken) {
  Wait(client.Login({}, "gull-rock", {}, "0", "Zoë's\nphone", "NL"));
  Wait(client.SaveGameProgress({.dramaId = 1, .chapterId = 3}, {}, 0.5f, 1));
  Wait(client.SendGenericCommand(1, 2, 3, "tap", {{"desc", 1}, {"count", -4}}));
  const std::string log = server.Log();
  EXPECT_EQ(server.CountInLog("token"), 1);
  for (const char* header : {"X-versionCheck=1", "X-appVersion=1.2", "X-osType=2", "X-countryCode=NL",
                             "X-deviceName=Zoë's\nphone", "X-appType=1", "X-packagename=gull-rock"}) {
    EXPECT_THAT(log, HasSubstr(header));
  }
  EXPECT_THAT(log, HasSubstr(R"("chapter_id":"3","command_id":"0","point":"2")"));
  EXPECT_THAT(log, HasSubstr(R"("systemvol":"0.5","appvol":"1")"));
  EXPECT_THAT(
      log,
      HasSubstr(
          R"([{"id":"011003","drama_id":"1","episode_id":"2","chapter_id":"3","desc":"tap","count":"-4"}])"));
}

TEST_F(ApiClientTest, TheServersVerdictReachesTheRightPlace) {
  const std::pair<const char*, const char*> verdicts[] = {
      {"2", "X_RESPONSE_STATUS: Error"},       {"3", "X_RESPONSE_STATUS: ForceUpdate"},
      {"4", "X_RESPONSE_STATUS: AuthFailed"},  {"100", "X_RESPONSE_STATUS: Maintenance"},
      {"5", "Incorrect X_RESPONSE_STATUS: 5"}, {"1x", "Incorrect X_RESPONSE_STATUS: 1x"}};
  for (const auto& [status, failure] : verdicts) {
    // A refused token is replaced, and the call goes again.
    server.InjectFault("api", "status", status, status == std::string("4") ? 2 : 1);
    EXPECT_EQ(Wait(client.GetUserStatus()).error().message, failure);
    EXPECT_TRUE(Wait(client.GetUserStatus())) << "after " << status;
  }
  // A save that is no valid text can be reported all the same.
  server.InjectFault("api", "status", "2");
  EXPECT_FALSE(Wait(client.SaveGameProgress({.data = "a\xFF"}, {}, 1, 1)));
  // Only the plain errors were reported.
  EXPECT_EQ(server.CountInLog("token"), 3);
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return server.CountInLog("011004") == 2; }));
  EXPECT_THAT(server.Log(), HasSubstr(R"("request":"[{\"id\":\"050001\")"));

  // A report goes with its client.
  {
    ApiClient brief(scheduler, http, settings, Identity());
    server.InjectFault("api", "status", "2");
    EXPECT_FALSE(Wait(brief.GetUserStatus()));
  }
  scheduler.Step(1);
  EXPECT_TRUE(Wait(client.GetUserStatus()));

  std::vector<std::string> handled;
  client.forceUpdateHandler = [&] { handled.push_back("update"); };
  client.maintenanceHandler = [&](int till, const ApiClient::Text& en, const ApiClient::Text& ru) {
    handled.push_back(std::to_string(till) + en.value_or("-") + ru.value_or("-"));
  };
  server.InjectFault("api", "status", "3");
  EXPECT_TRUE(Wait(client.GetUserStatus()).error().isHandled);
  server.InjectFault("api", "status", "100", 2);
  server.InjectFault("api", "header", "X-MaintenanceTill: 1900000000");
  server.InjectFault("api", "header", "X-MaintenanceFb: here");
  EXPECT_TRUE(Wait(client.GetUserStatus()).error().isHandled);
  EXPECT_TRUE(Wait(client.GetUserStatus()).error().isHandled);
  EXPECT_THAT(handled, ElementsAre("update", "1900000000here-", "0--"));
}

TEST_F(ApiClientTest, FailuresOnTheWayAreRetriedAfterDoublingWaits) {
  // A token is refused once, then every batch fails.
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

  // The client says when it begins to wait: from then on only the clock counts.
  const auto comes = [&](auto condition) { return RunFramesUntil(scheduler, condition, 0); };
  std::optional<Result<Records::UserStatusResponse>> reply;
  scheduler.Start(Keep(client.GetUserStatus(), reply));
  for (int made = 1; made < 6; ++made) {
    const int seconds = 1 << (made - 1);
    const std::string message = "again in " + std::to_string(seconds) + " s";
    EXPECT_TRUE(comes([&] { return logged.find(message) != std::string::npos; })) << message;
    scheduler.Step(seconds - 0.01);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(attempts, made);
    scheduler.Step(0.02);
    EXPECT_TRUE(comes([&] { return attempts > made; })) << "after " << seconds << " s";
  }
  EXPECT_TRUE(comes([&] { return reply.has_value(); }));
  EXPECT_THAT(reply.value().error().message, HasSubstr("500"));
}

TEST_F(ApiClientTest, ACallOutlastsAServerThatIsAway) {
  server.Stop();
  int frames = 0;
  const auto reply = Wait(client.GetUserStatus(), [&] {
    if (++frames == 10) server.Start();
  });
  EXPECT_TRUE(reply) << reply.error().message;

  // An expired token is replaced on the way.
  server.Control("forget-tokens");
  server.InjectFault("api", "http", "401");
  EXPECT_TRUE(Wait(client.GetUserStatus()));
  EXPECT_EQ(server.CountInLog("token"), 2);
}

TEST_F(ApiClientTest, NothingIsToldToAServerWithoutTrust) {
  // An authority of the same name, but not the same.
  const DemoServer other;
  const std::string authority = ApiSettings::Load(other.SettingsFile())->certificateAuthority;
  HttpClient trusting{scheduler, {.certificateAuthorityFile = authority}};
  ApiClient client(scheduler, trusting, settings, Identity());
  EXPECT_EQ(Wait(client.GetUserStatus()).error().message, "Oauth failed");
  EXPECT_THAT(logged, HasSubstr("SSL"));
  EXPECT_EQ(server.Log(), "");
}

TEST_F(ApiClientTest, DamagedAnswersAreFailures) {
  const std::pair<const char*, const char*> answers[] = {
      {"C0", ""},
      {"", "the data ends within a value"},
      {"81A6303530303031DFFFFFFFFF", "the data ends within a value"},
      {"81A6303530303031A178", "byte 8 is not the start of a map"}};
  for (const auto& [body, reason] : answers) {
    server.InjectFault("api", "body", body);
    EXPECT_EQ(Wait(client.GetUserStatus()).error().message,
              std::string("Error: unable to decode server response: ") + reason);
  }
  server.InjectFault("api", "body", "80");
  EXPECT_THAT(Wait(client.Login({}, "gull-rock", {}, "0", "", "")).error().message, HasSubstr("no story"));
  // A cut answer was never received: it is asked for again.
  const int before = server.CountInLog("api ");
  server.InjectFault("api", "cut");
  EXPECT_TRUE(Wait(client.GetUserStatus()));
  EXPECT_EQ(server.CountInLog("api "), before + 2);
}

TEST_F(ApiClientTest, NothingIsPaidTwice) {
  const auto buy = [&](ApiClient& client) { return Wait(client.RequestLocalPurchase("glass", 1, 1, 11, 1)); };

  // The answer is lost, damaged, or says nothing: the server may have acted on it.
  const std::pair<const char*, const char*> losses[] = {
      {"cut", ""}, {"body", "C1"}, {"body", "80"}, {"http", "502"}, {"status", "5"}};
  int asked = 0;
  for (const auto& [how, value] : losses) {
    ApiClient reader(scheduler, http, settings, {.username = how + std::string(value), .password = "91ab"});
    server.InjectFault("api", how, value);
    EXPECT_TRUE(buy(reader).error().mayHaveBeenProcessed) << how << value;
    EXPECT_EQ(server.CountInLog("080002"), ++asked) << how << value;
  }

  // A refusal is none of these; a refused token or an absent server lets the call begin anew.
  server.InjectFault("api", "status", "2");
  EXPECT_FALSE(buy(client).error().mayHaveBeenProcessed);
  server.Control("forget-tokens");
  EXPECT_TRUE(buy(client));
  server.InjectFault("api", "http", "401");
  server.InjectFault("token", "http", "503");
  EXPECT_TRUE(buy(client));

  const std::pair<const char*, std::function<bool()>> others[] = {
      {"060004", [&] { return Wait(client.RequestExchange(1, 1, 2, 10)).error().mayHaveBeenProcessed; }},
      {"013001", [&] { return Wait(client.RequestMinigameStart()).error().mayHaveBeenProcessed; }},
      {"050009", [&] { return Wait(client.RestartChapter(1, 11, 1, 1)).error().mayHaveBeenProcessed; }},
      {"050008", [&] {
         return Wait(client.LoadGameProgress(1, 11, 2, 1, RetryPolicy::OnlyIfUnsent))
             .error()
             .mayHaveBeenProcessed;
       }}};
  for (const auto& [code, call] : others) {
    const int before = server.CountInLog(code);
    server.InjectFault("api", "cut");
    EXPECT_TRUE(call()) << code;
    EXPECT_EQ(server.CountInLog(code), before + 1);
  }
}

TEST(ApiSettingsTest, ThePasswordGoesToEncryptedAddressesOnly) {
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

TEST(ApiTransportTest, ACallEndsHoweverSteadilyItsAnswerTrickles) {
  TestServer<> server;
  server.routes.Post("/token", [](const httplib::Request&, httplib::Response& response) {
    response.set_chunked_content_provider("text/plain", [](std::size_t, httplib::DataSink& sink) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      return sink.write(" ", 1);
    });
  });
  Scheduler scheduler;
  HttpClient http(scheduler);
  ApiTransport transport(scheduler, http, {.tokenUrl = server.Url("/token")}, "", "", 1);
  transport.timeLimit = std::chrono::milliseconds(300);
  std::optional<ApiTransport::Outcome> outcome;
  scheduler.Start(Keep(transport.SendRequest({}, {}), outcome));
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return outcome.has_value(); }));
  EXPECT_EQ(outcome.value().status, ApiStatus::AuthFailed);
  EXPECT_LT(scheduler.Now(), 1) << "tried again";
}

TEST_F(ApiClientTest, AnAnswerThatRepeatsThePasswordIsNotLogged) {
  TestServer<> server;
  server.routes.Post("/token", [](const httplib::Request& request, httplib::Response& response) {
    response.set_content(R"({"error": ")" + request.body + R"("})", "application/json");
  });
  HttpClient http(scheduler);
  ApiClient client(scheduler, http, {.tokenUrl = server.Url("/token"), .clientSecret = settings.clientSecret},
                   Identity());
  EXPECT_FALSE(Wait(client.GetUserStatus()));
  EXPECT_THAT(logged, HasSubstr("Oauth error"));
}

TEST(DemoServer, HandsOutTheFilesThatItLists) {
  TemporaryFolder story;
  const std::string key(32, 'k'), hash = Md5Hex(AsBytes("sea"));
  ASSERT_FALSE(Files::Write(story.path / "en.xml", AsBytes("<manifest/>")));
  ASSERT_FALSE(Files::Write(story.path / hash, AsBytes("sea")));
  DemoServer server({"--files", story.path, "--key", key});
  Scheduler scheduler;
  const ApiSettings settings = ApiSettings::Load(server.SettingsFile()).value();
  HttpClient http{scheduler, {.certificateAuthorityFile = settings.certificateAuthority}};
  ApiClient client(scheduler, http, settings, {.username = "a", .password = "b", .appVersion = "1"});

  std::optional<Result<Records::ResourcesListResponse>> list;
  scheduler.Start(Keep(client.DownloadResourcesList(1, "gull-rock", {hash, "unknown"}), list));
  ASSERT_TRUE(RunFramesUntil(scheduler, [&] { return list.has_value(); }));
  const auto files = Records::NonNullElements((*list)->resourceFileEntries);
  ASSERT_EQ(files.size(), 1u);
  EXPECT_EQ(files[0].hash, hash);

  std::vector<std::string> hashes;
  const auto keep = [&](HttpResponse response) {
    hashes.push_back(response.Header("x-amz-meta-customhash").value_or(""));
  };
  const HttpHeader proof{"x-amz-server-side-encryption-customer-key", ToBase64(AsBytes(*files[0].key))};
  server.InjectFault("files", "hash");
  for (const auto& headers : {std::vector{proof}, {proof}, {}}) {
    const std::size_t before = hashes.size();
    http.Send({.url = *files[0].url, .headers = headers}, keep);
    ASSERT_TRUE(RunFramesUntil(scheduler, [&] { return hashes.size() > before; }));
  }
  EXPECT_THAT(hashes, ElementsAre(std::string(32, '0'), hash, ""));
}

struct Queue : ApiClient::IAnalyticsSink {
  std::vector<std::string> ids{"a1", "b2"};
  bool enabled = true;
  bool HasPendingAnalytics() const override { return enabled && !ids.empty(); }
  std::string TakePendingAnalytics() override { return R"({"list":[{"id":"a1"},{"id":"b2"}]})"; }
  void Remove(const std::vector<std::string>& taken) override {
    for (const std::string& id : taken) std::erase(ids, id);
  }
  void DisableAnalytics() override { enabled = false; }
};

TEST_F(ApiClientTest, AnalyticsRideAlongUntilALogInAcknowledgesThem) {
  Queue queue;
  ApiClient client(scheduler, http, settings, Identity(), &queue);
  const auto login = [&] { return client.Login({}, "gull-rock", {}, "0", "", ""); };

  // One call at a time carries them, and a failed one leaves them.
  server.InjectFault("api", "status", "5", 2);
  std::optional<Result<Records::UserStatusResponse>> other;
  scheduler.Start(Keep(client.GetUserStatus(), other));
  EXPECT_FALSE(Wait(login()));
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return other.has_value(); }));
  EXPECT_EQ(queue.ids.size(), 2u);
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 1);

  EXPECT_TRUE(Wait(login()));
  EXPECT_TRUE(queue.ids.empty());
  queue.ids = {"c3"};
  server.InjectFault("api", "header", "X-analytics: 0");
  Wait(client.RequestTicketRefill());
  EXPECT_FALSE(queue.enabled);
  Wait(client.GetUserStatus());
  EXPECT_EQ(server.CountInLog("X-analytics=1"), 2);
}

}  // namespace
}  // namespace Plotvane
