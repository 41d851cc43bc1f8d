#include <gmock/gmock.h>

#include "platform/ui/CanvasTest.h"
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
  std::vector<std::string> ends;

  void SetUp() override {
    CanvasTest::SetUp();
    texts.SetI18N(LocalizedText::BuiltInTexts("en"));
    std::string error;
    externalServices.rewardedVideos = SimulatedAdNetwork::Create(*canvas, texts, error);
    ASSERT_EQ(error, "");
    ads = std::make_unique<AdsManager>(scheduler, externalServices,
                                       ServiceSettings{.rewardedVideoGameId = "trial"}, metadata, "mia");
    Wait(0.1f);
  }
  void Wait(float seconds) {
    for (; seconds > 0; seconds -= FrameSeconds) {
      scheduler.Step(FrameSeconds);
      Frame();
      scheduler.EndFrame();
    }
  }
  void Show() {
    ASSERT_EQ(ads->FirstReadyNetwork(), AdsManager::Network::RewardedVideo);
    ads->Show(
        AdsManager::Network::RewardedVideo, [this] { ends.push_back("reward"); },
        [this] { ends.push_back("nothing"); });
    Wait(0.5f);
  }
  bool Covers() { return canvas->IsOverElement({5, 5}); }
};

TEST_F(SimulatedAdNetworkTest, TheRewardIsForThoseWhoStay) {
  Show();
  EXPECT_TRUE(Covers());
  Tap({100, 100});
  Wait(3);
  EXPECT_THAT(ends, ElementsAre()) << "a tap beside the button does nothing";
  Tap(*canvas->ElementAt({720 - 66, 1280 - 66}));
  Wait(0.1f);
  EXPECT_FALSE(Covers());
  EXPECT_THAT(std::exchange(ends, {}), ElementsAre("nothing"));

  Show();
  Wait(2);
  PressBack();
  Wait(0.1f);
  EXPECT_THAT(std::exchange(ends, {}), ElementsAre("nothing"));

  Show();
  Wait(5);
  EXPECT_THAT(ends, ElementsAre()) << "until the reader closes it";
  PressBack();
  Wait(0.1f);
  EXPECT_THAT(ends, ElementsAre("reward"));
  EXPECT_FALSE(Covers());
}

}  // namespace
}  // namespace Plotvane
