#include <gtest/gtest.h>

#include "DemoServer.h"
#include "TestServer.h"
#include "app/ServerAccount.h"

namespace Plotvane {
namespace {

/// One start of the application, with the reader's account.
struct Device {
  explicit Device(const DemoServer& server)
      : settings(ApiSettings::Load(server.Settings()).value()),
        http(scheduler, {.certificateAuthorityFile = settings.certificateAuthority}),
        client(scheduler, http, settings, {.username = "reader", .password = "91ab", .appVersion = "1"}),
        account(scheduler, client, drama) {
    drama.package = settings.packageName;
    drama.episodes = {{.id = "first", .chapters = {{.id = "1-1"}, {.id = "1-2"}}},
                      {.id = "second", .chapters = {{.id = "2-1"}}}};
  }
  std::string SignIn(double frameTime = 0.001) {
    std::optional<std::string> result;
    account.SignIn("en", "first", [&](const std::string& error) { result = error; });
    EXPECT_TRUE(FramesUntil(
        scheduler, [&] { return result.has_value(); }, frameTime));
    return result.value_or("no answer");
  }
  std::string Buy(const std::string& id, double frameTime = 0.001) {
    std::optional<std::string> result;
    account.Buy(id, [&](const std::string& error) { result = error; });
    EXPECT_TRUE(FramesUntil(
        scheduler, [&] { return result.has_value(); }, frameTime));
    return result.value_or("no answer");
  }

  Scheduler scheduler;
  Drama::DramaData drama;
  ApiSettings settings;
  HttpClient http;
  ApiClient client;
  ServerAccount account;
};

TEST(ServerAccountTest, RubiesPurchasesAndPositionFollowTheReader) {
  DemoServer server;
  const SaveData save{.episodeId = "first",
                      .chapterId = "1-2",
                      .commandId = "1-2.road",
                      .variables = {{"lamp", "1"}},
                      .variablesInit = {}};
  {
    Device device(server);
    ASSERT_EQ(device.SignIn(), "");
    EXPECT_FALSE(device.account.StoredSave());
    const int rubies = device.account.Rubies(), price = device.account.Price("glass");
    EXPECT_GT(price, 0);
    EXPECT_EQ(device.Buy("glass"), "");
    EXPECT_EQ(device.account.Rubies(), rubies - price);
    EXPECT_EQ(device.account.Price("glass"), 0);
    EXPECT_NE(device.Buy("castle"), "");
    device.account.Upload(save);
    EXPECT_TRUE(FramesUntil(device.scheduler, [&] { return server.CountInLog("050004") == 1; }));
  }
  Device another(server);
  ASSERT_EQ(another.SignIn(), "");
  ASSERT_TRUE(another.account.StoredSave());
  EXPECT_TRUE(another.account.StoredSave()->Compare(save));
  EXPECT_EQ(another.account.StoredSave()->variables, save.variables);
  EXPECT_EQ(another.account.Price("glass"), 0);
}

TEST(ServerAccountTest, NobodyWaitsLongForASilentServer) {
  DemoServer server;
  Device device(server);
  ASSERT_EQ(device.SignIn(), "");
  const int rubies = device.account.Rubies(), price = device.account.Price("glass");
  // It sells, but its answer gets lost, and then it is away for a while.
  std::optional<std::string> result;
  server.Fail("api", "cut");
  device.account.Buy("glass", [&](const std::string& error) { result = error; });
  EXPECT_TRUE(FramesUntil(device.scheduler, [&] { return server.CountInLog("080002") == 1; }));
  server.Fail("api", "http", "503", 5);
  EXPECT_TRUE(FramesUntil(
      device.scheduler, [&] { return result.has_value(); }, 0.05));
  EXPECT_NE(result, "");
  EXPECT_LT(device.scheduler.Now(), 10);
  EXPECT_NE(device.Buy("glass"), "") << "it could be paid twice";
  EXPECT_TRUE(FramesUntil(
      device.scheduler, [&] { return device.account.Price("glass") == 0; }, 0.05));
  EXPECT_EQ(device.account.Rubies(), rubies - price) << "the server came back and told what is owned";
  EXPECT_EQ(server.CountInLog("080002"), 1);

  server.Stop();
  Device another(server);
  EXPECT_NE(another.SignIn(0.05), "");
  EXPECT_LT(another.scheduler.Now(), 10);
}

TEST(ServerAccountTest, TheLatestPositionCounts) {
  DemoServer server;
  Device device(server);
  ASSERT_EQ(device.SignIn(), "");
  server.Fail("api", "http", "503");
  device.account.Upload({.episodeId = "first", .chapterId = "1-1"});
  EXPECT_TRUE(FramesUntil(device.scheduler, [&] { return server.CountInLog("050004") == 1; }));
  device.account.Upload({.episodeId = "first", .chapterId = "1-2"});
  EXPECT_TRUE(FramesUntil(device.scheduler, [&] { return server.CountInLog("050004") == 2; }));
  EXPECT_TRUE(FramesUntil(
      device.scheduler, [&] { return device.scheduler.Now() > 5; }, 0.05));
  Device another(server);
  ASSERT_EQ(another.SignIn(), "");
  EXPECT_EQ(another.account.StoredSave().value().chapterId, "1-2")
      << "an older one that is sent again never replaces it";

  another.account.Upload({.episodeId = "second", .chapterId = "2-1"});
  EXPECT_TRUE(FramesUntil(another.scheduler, [&] { return server.CountInLog("050004") == 3; }));
  Device third(server);
  ASSERT_EQ(third.SignIn(), "");
  EXPECT_EQ(third.account.StoredSave().value().chapterId, "2-1");
}

}  // namespace
}  // namespace Plotvane
