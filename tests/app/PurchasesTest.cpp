// Purchases, rewards and the end of a chapter, with the real user interface and a server.

#include <gmock/gmock.h>

#include "AppFixture.h"

namespace Plotvane {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class PurchasesTest : public AppTest {
 protected:
  static constexpr const char* Spyglass = "The brass spyglass";

  /// Starts a new game and jumps to a state of the first chapter.
  void BeginAt(const std::string& state, const PlayerBalances& balances) {
    StartNewGame(balances);
    GetStage().storyPlayer.engine.Jump(state);
  }
  void ReadToSpyglassChoice() {
    PlayUntil([&] { return Find(Spyglass) != nullptr; });
  }
  /// The server processes the next request, but its response is lost, and so is the one that would show the
  /// outcome.
  void LoseOutcomeOfNextRequest() {
    server.InjectFault("api", "lost");
    server.InjectFault("api", "status", "2", 1, 1, 1);
  }
  std::string Item() { return GetStage().storyPlayer.engine.GetVariables()["item"]; }
  std::string StateID() { return GetStage().storyPlayer.engine.CurrentStateID(); }
  bool IsReadingIn(const std::string& chapter) { return IsStoryShown() && StateID().starts_with(chapter); }
  std::string TextOf(const std::string& name) {
    auto* const text = GetStage().canvas.Root().Find<Ui::Text>(name);
    return text ? text->GetText() : "";
  }
};

TEST_F(PurchasesTest, ChargesOnceForRepeatedTapsOnPremiumOption) {
  BeginAt("1-1.offer", {.points = 0, .tickets = 2, .rubies = 25});
  ReadToSpyglassChoice();
  const auto choice = FindTapPosition(Spyglass);
  ASSERT_TRUE(choice);
  for (int i = 0; i < 21; ++i) Tap(*choice, i % 4 ? 0.25f : 1);  // fast taps with a short break now and then
  EXPECT_EQ(server.CountInLog("080002"), 0);
  if (!FindTapPosition("pay")) TapOn(Spyglass);
  const auto price = FindTapPosition("pay");
  ASSERT_TRUE(price);
  ASSERT_TRUE(RunUntil([&] { return GetStage().canvas.ElementAt(*price)->IsInputDelayOver(); }));
  server.InjectFault("api", "lost");
  Tap(*price, 0);
  Tap(*price, 0);
  ASSERT_TRUE(RunUntil([&] { return Item() == "glass"; }));
  WaitSeconds(1);
  EXPECT_EQ(server.CountInLog("080002"), 1);
  EXPECT_THAT(server.FetchBalances(), HasSubstr(" 18 rubies"));
  EXPECT_EQ(TextOf("rubyCount"), "18");
}

TEST_F(PurchasesTest, UnlocksPremiumOptionOnceServerIsReachable) {
  BeginAt("1-1.offer", {.points = 100, .tickets = 2, .rubies = 2});
  ReadToSpyglassChoice();
  BuyOption(Spyglass);
  ASSERT_TRUE(Find("ModalNotEnoughRuby"));
  TapOn("ok");
  TapOn("exchangeTab");
  TapOn("100 pt");
  TapOn("ok");
  TapOn("closeAll");
  EXPECT_EQ(Item(), "");

  LoseOutcomeOfNextRequest();
  BuyOption(Spyglass);
  TapOn("ok");  // closes the message that the outcome is unknown
  EXPECT_EQ(Item(), "");
  EXPECT_THAT(server.FetchBalances(), HasSubstr(" 0 rubies"));
  BuyOption(Spyglass);
  ASSERT_TRUE(RunUntil([&] { return Item() == "glass"; }));
  EXPECT_EQ(server.CountInLog("080002"), 1);
}

TEST_F(PurchasesTest, DoesNotChargeAgainForPaidChapterIfSaveUploadFailed) {
  BeginAt("1-1.ebb", {.points = 0, .tickets = 0, .rubies = 25});
  PlayToChapterEnd();
  TapOn("continue");
  ASSERT_TRUE(Find("ModalNotEnoughTicket"));
  TapOn("ok");
  TapOn("exchangeTab");
  server.InjectFault("api", "lost");
  TapOn("10 ruby");
  TapOn("ok");
  EXPECT_EQ(TextOf("ticketCount"), "1");
  TapOn("closeAll");

  // The ticket is charged, but the upload of the new save fails.
  server.InjectFault("api", "status", "2", 1, 1, 1);
  TapOn("continue");
  TapOn("ok");
  EXPECT_EQ(TextOf("ticketCount"), "0");
  TapOn("continue");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-2"); }));
  EXPECT_THAT(server.FetchBalances(), HasSubstr(" 0 tickets, 22 rubies"));
}

TEST_F(PurchasesTest, DoesNotChargeAgainForRestartIfDiskWasFull) {
  BeginAt("1-1.ebb", {.points = 0, .tickets = 3, .rubies = 0});
  PlayToChapterEnd();
  TapOn("continue");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-2"); }));
  GetStage().storyPlayer.engine.Jump("1-2.meet");
  PlayUntil([&] { return Find("ModalReview") != nullptr; });
  TapOn("close");
  WaitSeconds(3);

  // The folder blocks writing the save. Smaller files can still be written, as on a nearly full disk.
  const auto blockingFolder = device / "data/usrdata/English/save.data.tmp";
  std::filesystem::create_directory(blockingFolder);
  TapOn("restartChapter");
  TapOn("confirm");
  TapOn("ok");  // closes the message that the disk is full
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-2"); }));
  EXPECT_THAT(server.FetchBalances(), HasSubstr(" 1 tickets"));
  app->Shutdown();
  app.reset();

  // The player returns to the old position, and must not pay for the same restart again.
  std::filesystem::remove(blockingFolder);
  StartApp();
  TapOn("restartChapter");
  TapOn("confirm");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-2"); }));
  EXPECT_THAT(server.FetchBalances(), HasSubstr(" 1 tickets"));
}

TEST_F(PurchasesTest, SeasonEndDialogOffersRestartResetAndSeasonSelection) {
  BeginAt("1-1.ebb", {.points = 0, .tickets = 2, .rubies = 0});
  PlayToChapterEnd();
  TapOn("continue");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-2"); }));
  const auto variables = GetStage().storyPlayer.engine.GetVariables();
  GetStage().storyPlayer.engine.Jump("1-2.box");
  PlayUntil([&] { return Find("ModalReview") != nullptr; });
  TapOn("close");
  EXPECT_NE(GetStage().storyPlayer.engine.GetVariables(), variables);

  // The last ticket is charged, but the game is closed before the response arrives.
  server.InjectFault("api", "lost");
  server.InjectFault("api", "delay", "5000", 1, 1, 1);
  TapOn("restartChapter");
  TapOn("confirm");
  ASSERT_TRUE(RunUntil([&] { return server.FetchBalances().find(" 0 tickets") != std::string::npos; }));
  StartApp();
  TapOn("restartChapter");
  TapOn("confirm");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-2"); }));
  EXPECT_EQ(GetStage().storyPlayer.engine.GetVariables(), variables);
  EXPECT_EQ(server.CountInLog("050009"), 1);

  GetStage().storyPlayer.engine.Jump("1-2.meet");
  PlayToChapterEnd();
  TapOn("restartEpisode");
  EXPECT_TRUE(Find("ModalWarning")) << "resetting the season needs no ticket";
  TapOn("cancel");
  TapOn("selectSeason");
  TapOn("2. The Bell");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("2-1"); }));
  EXPECT_FALSE(Find("ModalGameEnd"));
  TapOn("openMenu");
  TapOn("BtnSeasons");
  TapOn("1. The Tide Goes Out");
  ASSERT_TRUE(RunUntil([&] { return Find("ModalGameEnd") != nullptr; }));
  TapOn("openMenu");
  TapOn("BtnRestart");
  TapOn("confirm");
  ASSERT_TRUE(RunUntil([&] { return IsReadingIn("1-1"); }));
  EXPECT_EQ(GetStage().storyPlayer.engine.GetVariables().size(), 1) << "only the player's name remains";
}

TEST_F(PurchasesTest, GrantsVideoRewardOnce) {
  StartNewGame(PlayerBalances{.points = 0, .tickets = 5, .rubies = 0});
  TapOn("video");
  TapOn("confirm");
  AdvanceClockBySeconds(6);
  server.InjectFault("api", "lost");
  Tap({654, 1214});  // closes the ad
  ASSERT_TRUE(RunUntil([&] { return Find("Points earned: 50") != nullptr; }));
  EXPECT_THAT(server.FetchBalances(), HasSubstr("50 points"));
  EXPECT_EQ(TextOf("points"), "50");
  EXPECT_EQ(server.CountInLog("050018"), 1);
  TapOn("ok");

  // Points from another device update the balance without a message.
  GetStage().storyPlayer.engine.Jump("1-1.ebb");
  server.SetBalances({.points = 500, .tickets = 5, .rubies = 0});
  PlayUntil([&] { return Find("ModalChapterEnd") || Find("ModalMessage"); });
  WaitSeconds(1);
  EXPECT_FALSE(Find("ModalMessage"));
  EXPECT_EQ(TextOf("points"), "500");
}

TEST_F(PurchasesTest, ShowsNoSecondErrorIfMaintenanceStartsDuringMinigame) {
  StartNewGame();
  TapOn("openMenu");
  TapOn("BtnMinigame");
  ASSERT_TRUE(RunUntil([&] { return Find("available") != nullptr; }));
  AdvanceClockBySeconds(0.6f);
  server.InjectFault("api", "status", "100", 20);
  Tap({360, 700});
  ASSERT_TRUE(RunUntil([&] { return Find("Sorry, We are under maintenance.") != nullptr; }));
  WaitSeconds(1);
  EXPECT_FALSE(Find("Something went wrong. Please try again later."));
}

TEST_F(PurchasesTest, RequestsMissingShopProductsWhenShopOpens) {
  for (const char* list : {"060001", "060002"}) server.InjectFault("api", "omit", list, 1000);
  StartNewGame(PlayerBalances{.points = 100, .tickets = 5, .rubies = 20});
  TapOn("openMenu");
  TapOn("BtnShop");
  TapOn("ok");  // closes the message that there is nothing to buy
  server.SendControlRequest("reset");
  TapOn("BtnShop");
  TapOn("exchangeTab");
  TapOn("100 pt");
  TapOn("ok");
  EXPECT_THAT(server.FetchBalances(), StartsWith("0 points"));
}

TEST_F(PurchasesTest, ShowsPrizeAndCurrentBalancesAfterMinigame) {
  StartNewGame(PlayerBalances{.points = 0, .tickets = 1, .rubies = 0});
  TapOn("openMenu");
  TapOn("BtnMinigame");
  ASSERT_TRUE(RunUntil([&] { return Find("available") != nullptr; }));
  AdvanceClockBySeconds(0.6f);
  Tap({360, 700});
  ASSERT_TRUE(RunUntil([&] { return Find("knob0") != nullptr; }));
  // Tickets are bought on another device while the reels spin.
  server.SetBalances({.points = 10, .tickets = 5, .rubies = 0});
  app->OnPause(false);
  ASSERT_TRUE(RunUntil([&] { return app->GetService().LatestStatus().ticket == 5; }));
  WaitSeconds(0.2f);
  EXPECT_EQ(ShownPoints(), "0") << "the prize must stay hidden until the reels stop";
  for (int reel = 0; reel < 3; ++reel) Tap({360, 700}, /*secondsToWaitAfterTap=*/0.1f);
  AdvanceClockBySeconds(18);
  Tap({360, 700});
  TapOn("cancel");  // declines the ad
  EXPECT_TRUE(RunUntil([&] { return Find("Points earned: 10") != nullptr; }));
  EXPECT_EQ(ShownPoints(), "10");
  EXPECT_EQ(TextOf("ticketCount"), "5");
}

}  // namespace
}  // namespace Plotvane
