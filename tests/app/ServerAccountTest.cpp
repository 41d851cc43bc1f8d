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
    drama.episodes = {{.id = "first", .chapters = {{.id = "1-1"}, {.id = "1-2"}}}};
  }
  ServerAccount::SignedIn SignIn() {
    std::optional<ServerAccount::SignedIn> result;
    account.SignIn("en", "first", [&](ServerAccount::SignedIn signedIn) { result = signedIn; });
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return result.has_value(); }));
    return result.value_or(ServerAccount::SignedIn{"no answer", {}});
  }
  std::string Buy(const std::string& id) {
    std::optional<std::string> result;
    account.Buy(id, [&](const std::string& error) { result = error; });
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return result.has_value(); }));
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
    const auto signedIn = device.SignIn();
    ASSERT_EQ(signedIn.error, "");
    EXPECT_FALSE(signedIn.save);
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
  const auto signedIn = another.SignIn();
  ASSERT_TRUE(signedIn.save);
  EXPECT_TRUE(signedIn.save->Compare(save));
  EXPECT_EQ(signedIn.save->variables, save.variables);
  EXPECT_EQ(another.account.Price("glass"), 0);
}

}  // namespace
}  // namespace Plotvane
