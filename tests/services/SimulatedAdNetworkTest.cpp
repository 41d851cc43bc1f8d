#include <gmock/gmock.h>

#include "platform/ui/CanvasFixture.h"
#include "services/AdsManager.h"
#include "services/simulatedads/SimulatedAdNetwork.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;

struct SimulatedAdNetworkTest : Ui::CanvasTest {
  Scheduler scheduler;
  LocalizedText texts;
  CrashReports reports;
  CrashReportMetadata metadata{reports};
  ExternalServices externalServices;
  std::unique_ptr<AdsManager> ads;
  /// "watched" or "failed" for each ad.
  std::vector<std::string> results;

  void SetUp() override {
    CanvasTest::SetUp();
    texts.SetI18N(LocalizedText::BuiltInTexts("en"));
    std::string error;
    externalServices.rewardedVideos = SimulatedAdNetwork::Create(*canvas, texts, error);
    ASSERT_EQ(error, "");
    ads = std::make_unique<AdsManager>(scheduler, externalServices,
                                       ServiceSettings{.rewardedVideoGameId = "trial"}, metadata, "mia");
    RunFrames(0.1f);
  }
  void RunFrames(float seconds) {
    for (; seconds > 0; seconds -= FrameSeconds) {
      scheduler.Step(FrameSeconds);
      RunFrame();
      scheduler.ResumeEndOfFrameTasks();
    }
  }
  void ShowAd() {
    ASSERT_EQ(ads->FirstReadyNetwork(), AdsManager::Network::RewardedVideo);
    ads->Show(
        AdsManager::Network::RewardedVideo, [this] { results.push_back("watched"); },
        [this] { results.push_back("failed"); });
    RunFrames(0.5f);
  }
  bool IsAdVisible() { return canvas->IsOverElement({5, 5}); }
};

TEST_F(SimulatedAdNetworkTest, CountsAsWatchedOnlyAfterCountdown) {
  ShowAd();
  EXPECT_TRUE(IsAdVisible());
  Tap({100, 100});
  RunFrames(3);
  EXPECT_THAT(results, ElementsAre()) << "a tap next to the close button must do nothing";
  Tap(*canvas->ElementAt({720 - 66, 1280 - 66}));
  RunFrames(0.1f);
  EXPECT_FALSE(IsAdVisible());
  EXPECT_THAT(std::exchange(results, {}), ElementsAre("failed"));

  ShowAd();
  RunFrames(2);
  PressBack();
  RunFrames(0.1f);
  EXPECT_THAT(std::exchange(results, {}), ElementsAre("failed"));

  ShowAd();
  RunFrames(5);
  EXPECT_THAT(results, ElementsAre()) << "the player must close the ad";
  PressBack();
  RunFrames(0.1f);
  EXPECT_THAT(results, ElementsAre("watched"));
  EXPECT_FALSE(IsAdVisible());
}

}  // namespace
}  // namespace Plotvane
