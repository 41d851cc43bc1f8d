#include <gmock/gmock.h>

#include "AppFixture.h"

namespace Plotvane {
namespace {

TEST_F(AppTest, FromTheFirstStartToTheFirstLineAndBackToIt) {
  Begin();
  const std::string first = Shown();
  for (int i = 0; i < 6; ++i) Tap({360, 1000});
  const std::string line = Shown();
  EXPECT_NE(line, first);
  const Engine::Variables variables = TheStage().player.engine.GetVariables();
  const std::string backlog = TheStage().player.backlog->GetText();

  Open();
  ASSERT_TRUE(Until([&] { return IsReading(); }));
  Wait(3);
  EXPECT_EQ(Shown(), line);
  EXPECT_EQ(TheStage().player.engine.GetVariables(), variables);
  EXPECT_EQ(TheStage().player.backlog->GetText(), backlog);
}

TEST_F(AppTest, EachLanguageHasItsPlace) {
  Begin();
  for (int i = 0; i < 6; ++i) Tap({360, 1000});
  const std::string line = Shown();
  const auto change = [this](const std::string& title) {
    TapOn("openMenu");
    TapOn("BtnSettings");
    TapOn("BtnLanguage");
    TapOn(title);
    TapOn("ok");
  };
  change("Русский");
  TapOn("season");
  ASSERT_TRUE(Until([&] { return IsReading() || PlaceOf("input"); }));
  if (PlaceOf("input")) TapOn("ok");
  ASSERT_TRUE(Until([&] { return IsReading(); }));
  EXPECT_NE(Shown(), line);
  change("English");
  ASSERT_TRUE(Until([&] { return IsReading(); }));
  Wait(3);
  EXPECT_EQ(Shown(), line);
}

TEST_F(AppTest, TheNextChapterCostsOneTicketWhateverGetsLost) {
  Begin();
  server.Control("balances?points=0&tickets=2&rubies=90");
  ReadToTheEndOfTheChapter();
  // The server takes the ticket, and its answer never arrives.
  server.Fail("api", "lost");
  TapOn("continue");
  Wait(1);
  ASSERT_TRUE(Until([&] { return IsReading(); }));
  EXPECT_THAT(TheStage().player.engine.StateID(), testing::StartsWith("1-2"));
  const std::string log = server.Log();
  EXPECT_THAT(log.substr(log.rfind("\napi")), testing::HasSubstr(" 1 tickets"));
}

TEST_F(AppTest, TheJackpotAndTheServerAgreeOnThePoints) {
  Begin();
  server.Control("balances?points=0&tickets=2&rubies=90");
  const auto lastBalance = [&] {
    const std::string log = server.Log();
    return log.substr(log.rfind("\napi"));
  };
  TapOn("openMenu");
  TapOn("BtnMinigame");
  PlayJackpot();  // wins 10 points
  TapOn("confirm");
  Skip(6);
  Tap({654, 1214});  // closes the advert that doubles them
  ASSERT_TRUE(Until([&] { return JackpotPoints() == "20"; }));
  EXPECT_THAT(lastBalance(), testing::HasSubstr(" 20 points"));

  PlayJackpot();  // wins nothing
  EXPECT_EQ(JackpotPoints(), "20");

  // The third play wins 30 points, and nobody hears of it.
  server.Fail("api", "lost");
  PlayJackpot();
  TapOn("ok");  // something went wrong
  TapOn("ok");  // the points
  EXPECT_EQ(JackpotPoints(), "50");
  EXPECT_THAT(lastBalance(), testing::HasSubstr(" 50 points"));
  EXPECT_TRUE(Find("available"));

  Skip(1);
  input.backPressed = true;
  Frame();
  Skip(1);
  EXPECT_FALSE(Find("jackpot"));
  EXPECT_TRUE(IsReading());
}

TEST_F(AppTest, ASeasonIsLeftOnlyWhenTheServerHasItsSaveAndThenWhole) {
  Begin();
  TheStage().player.engine.Jump("1-1.ebb");
  ReadToTheEndOfTheChapter();
  TapOn("openMenu");
  TapOn("BtnSeasons");
  server.Fail("api", "status", "1");
  TapOn("The Bell");
  TapOn("ok");  // what went wrong
  Wait(2);
  EXPECT_TRUE(PlaceOf("The Bell"));
  TapOn("The Bell");
  ASSERT_TRUE(Until([&] { return IsReading(); }));
  EXPECT_THAT(TheStage().player.engine.StateID(), testing::StartsWith("2-1"));
  EXPECT_FALSE(Find("ModalChapterEnd"));
}

}  // namespace
}  // namespace Plotvane
