/*
 * Drives AdsManager through fake ad networks that record what it asks of them. Apart from the
 * video network's initialization, the fakes report nothing by themselves: a test fires the
 * listener's notifications by hand, in the order it wants to examine. The fixture collects the
 * outcomes as strings. Results of Show arrive at the end of a frame and need RunFrame, while those
 * of the offerwall are there at once.
 */
#include <gmock/gmock.h>

#include "RecordingCrashReports.h"
#include "services/AdsManager.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using Network = AdsManager::Network;

// Reports its initialization immediately but never a loaded video, so no video is ready until a
// test calls OnVideoLoaded.
struct FakeVideoNetwork : RewardedVideoNetwork {
  int shownAds = 0;
  void Initialize(const std::string&) override { listener->OnInitialized(); }
  void Load(const std::string&) override {}
  // Adds 1 for the expected placement and 0 for another one, so a wrong name shows up as a missing
  // ad.
  void Show(const std::string& placement) override { shownAds += placement == "rewardedVideo"; }
};

// Keeps one list for all calls, so that a test can check their order and not just their number.
struct FakeOfferwallNetwork : OfferwallNetwork {
  bool isConnected = false;
  std::vector<std::string> calls;
  bool IsConnected() const override { return isConnected; }
  void SetUserId(const std::string& userId) override { calls.push_back("user " + userId); }
  void Request(const std::string& placement) override { calls.push_back("request " + placement); }
  void ShowContent(const std::string& placement) override { calls.push_back("show " + placement); }
  void ShowEarnedCurrencyAlert() override {}
  void CompleteRewardRequest(const std::string&) override {}
};

// Counts loads and living ads. `lastAd` doesn't own the ad: the caller of Create does, so the
// pointer is valid only until that owner destroys it.
struct FakeInterstitialNetwork : InterstitialNetwork {
  struct FakeAd : Ad {
    // The destructor of the ad uses this reference, so the network must outlive its ads.
    FakeInterstitialNetwork& network;
    explicit FakeAd(FakeInterstitialNetwork& network) : network(network) {}
    ~FakeAd() override { --network.existingAds; }
    void Load() override { ++network.loads; }
    // The ad claims to be loaded even after a test has reported a failed load, so the manager must
    // remember the failure itself.
    bool IsLoaded() const override { return true; }
    void Show() override {}
  };
  int existingAds = 0, loads = 0;
  Ad* lastAd = nullptr;
  std::unique_ptr<Ad> Create(const std::string&) override {
    ++existingAds;
    auto ad = std::make_unique<FakeAd>(*this);
    lastAd = ad.get();
    return ad;
  }
};

struct AdsManagerTest : testing::Test {
  Scheduler scheduler;
  RecordingCrashReports crashReports;
  std::shared_ptr<FakeVideoNetwork> videos = std::make_shared<FakeVideoNetwork>();
  std::shared_ptr<FakeOfferwallNetwork> offerwall = std::make_shared<FakeOfferwallNetwork>();
  std::shared_ptr<FakeInterstitialNetwork> interstitials = std::make_shared<FakeInterstitialNetwork>();
  ExternalServices externalServices;
  ServiceSettings settings{.rewardedVideoGameId = "1",
                           .offerwallKey = "2",
                           .interstitialKey = "3",
                           .interstitialUnitId = "4",
                           .segmentedInterstitialUnitId = ""};
  // Declared after the scheduler, the crash reports and the networks, so that it is destroyed
  // before them.
  std::unique_ptr<AdsManager> ads;
  std::vector<std::string> results;

  // Tests that need other settings must change them before this call. The frame at the end lets
  // tasks run that the manager has started.
  void CreateAdsManager() {
    externalServices.rewardedVideos = videos;
    externalServices.offerwall = offerwall;
    externalServices.interstitials = interstitials;
    ads = std::make_unique<AdsManager>(scheduler, externalServices, settings, crashReports.metadata, "mia");
    RunFrame();
  }
  // Runs both halves of a frame in order: first the time step, then the tasks that wait for the
  // end of the frame.
  void RunFrame(double seconds = 0.1) {
    scheduler.Step(seconds);
    scheduler.ResumeEndOfFrameTasks();
  }
  /// Adds `name` and "watched" or "failed" to the results when the ad has ended.
  void Show(Network network, const std::string& name = "") {
    // The callbacks hold a copy of `name`, because they run in a later frame, when the argument of
    // Show may no longer exist.
    ads->Show(
        network, [=, this] { results.push_back(name + "watched"); },
        [=, this] { results.push_back(name + "failed"); });
  }
  void ShowOfferwall() {
    ads->ShowOfferwall([this] { results.push_back("closed"); }, [this] { results.push_back("failed"); });
  }
  /// Runs a frame, then returns and clears the results.
  std::vector<std::string> TakeResultsAfterFrame() {
    RunFrame();
    return TakeResults();
  }
  std::vector<std::string> TakeResults() { return std::exchange(results, {}); }
};

TEST_F(AdsManagerTest, ShowingAdFailsWithoutConfiguredNetworks) {
  // The fake networks are still supplied, so it is the empty settings that must keep them from
  // being used.
  settings = {};
  CreateAdsManager();
  EXPECT_EQ(ads->FirstReadyNetwork(), Network::None);
  for (const Network network : {Network::None, Network::RewardedVideo, Network::SegmentedInterstitial}) {
    Show(network);
    EXPECT_THAT(results, ElementsAre()) << "must not call back during Show";
    EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("failed"));
  }
  ShowOfferwall();
  // No frame runs here: unlike Show, the offerwall may report its failure during the call.
  EXPECT_THAT(results, ElementsAre("failed"));
}

TEST_F(AdsManagerTest, ReportsWhetherRewardedVideoWasWatched) {
  CreateAdsManager();
  EXPECT_FALSE(ads->IsReady(Network::RewardedVideo));
  // The second round also shows that a new video can be loaded and shown after the first has
  // ended.
  for (const bool watched : {true, false}) {
    videos->listener->OnVideoLoaded();
    EXPECT_EQ(ads->FirstReadyNetwork(), Network::RewardedVideo);
    Show(Network::RewardedVideo);
    EXPECT_EQ(crashReports.values["ad"].back(), "ua");
    // Showing a video uses it up, so another one must be loaded before the network is ready again.
    EXPECT_FALSE(ads->IsReady(Network::RewardedVideo));
    EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre());
    videos->listener->OnFinished(watched);
    // A repeated notification is ignored.
    videos->listener->OnFinished(true);
    EXPECT_EQ(crashReports.values["ad"].back(), "");
    EXPECT_THAT(results, ElementsAre()) << "must call back at the end of the frame";
    // In the second round the repeated notification said "watched", yet the first one counts and
    // the result stays "failed".
    EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre(watched ? "watched" : "failed"));
  }
  videos->listener->OnVideoLoaded();
  Show(Network::RewardedVideo);
  videos->listener->OnShowFailed();
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("failed"));
  // Two ads come from the loop and one from the attempt that failed, which had reached the network
  // before OnShowFailed.
  EXPECT_EQ(videos->shownAds, 3);
}

TEST_F(AdsManagerTest, IgnoresResultOfReplacedAd) {
  CreateAdsManager();
  videos->listener->OnVideoLoaded();
  Show(Network::RewardedVideo, "first ");
  // The second ad takes the place of the first while that one is still open. The callbacks of the
  // first are then dropped: neither "first watched" nor "first failed" may appear.
  Show(Network::Interstitial, "second ");
  videos->listener->OnFinished(true);
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre());
  interstitials->lastAd->listener->OnWatched(*interstitials->lastAd);
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("second watched"));
}

TEST_F(AdsManagerTest, ReportsResultsOfOfferwallAndOfferwallVideos) {
  CreateAdsManager();
  // OnConnected doesn't set this flag in the fake, so the test must do so before it sends the
  // notification.
  offerwall->isConnected = true;
  offerwall->listener->OnConnected();
  ShowOfferwall();
  EXPECT_EQ(crashReports.values["ad"].back(), "tjw");
  offerwall->listener->OnRequestCompleted("OfferWall", true);
  offerwall->listener->OnDismissed("OfferWall");
  // A repeated notification is ignored.
  offerwall->listener->OnDismissed("OfferWall");
  EXPECT_THAT(TakeResults(), ElementsAre("closed"));
  ShowOfferwall();
  // The flag false stands for a request that brought no content. It must end as a failure without
  // a call of ShowContent, as the list of calls below confirms.
  offerwall->listener->OnRequestCompleted("OfferWall", false);
  EXPECT_THAT(TakeResults(), ElementsAre("failed"));
  ShowOfferwall();
  offerwall->listener->OnRequestFailed("OfferWall");
  EXPECT_THAT(TakeResults(), ElementsAre("failed"));

  Show(Network::OfferwallVideo);
  offerwall->listener->OnRequestCompleted("rewardedVideo", true);
  offerwall->listener->OnRewardedVideoComplete("rewardedVideo");
  offerwall->listener->OnDismissed("rewardedVideo");
  // The dismissal that follows the completed video must not add a second result or turn the first
  // into a failure.
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("watched"));
  Show(Network::OfferwallVideo);
  offerwall->listener->OnRewardedVideoError();
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("failed"));
  // Of the three offerwall requests only the first is followed by "show", and of the two video
  // requests likewise only the first. The user id is sent before any request.
  EXPECT_THAT(offerwall->calls, ElementsAre("user mia", "request OfferWall", "show OfferWall",
                                            "request OfferWall", "request OfferWall", "request rewardedVideo",
                                            "show rewardedVideo", "request rewardedVideo"));
}

TEST_F(AdsManagerTest, ReportsInterstitialAsFailedIfClosedBeforeWatched) {
  CreateAdsManager();
  EXPECT_FALSE(ads->IsReady(Network::SegmentedInterstitial)) << "its unit id isn't configured";

  Show(Network::Interstitial);
  // This reference is used again after the result was reported, so the manager must keep a watched
  // ad alive until it is closed.
  InterstitialNetwork::Ad& watchedAd = *interstitials->lastAd;
  watchedAd.listener->OnWatched(watchedAd);
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("watched"));
  watchedAd.listener->OnClosed(watchedAd);
  // The first load came with the creation of the manager, the second prepares the next ad. Being
  // watched and being closed both end an ad, but together they may cause just one load.
  EXPECT_EQ(interstitials->loads, 2) << "the next ad must be loaded only once";

  Show(Network::Interstitial);
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre());
  interstitials->lastAd->listener->OnClosed(*interstitials->lastAd);
  EXPECT_THAT(TakeResultsAfterFrame(), ElementsAre("failed"));
  EXPECT_EQ(interstitials->loads, 3);
}

TEST_F(AdsManagerTest, RetriesFailedInterstitialAfterTenMinutes) {
  CreateAdsManager();
  interstitials->lastAd->listener->OnLoadFailed(*interstitials->lastAd);
  // The fake ad still says that it is loaded, so this answer comes from the failure that the
  // manager noted.
  EXPECT_FALSE(ads->IsReady(Network::Interstitial));
  RunFrame();
  // The frames add up to 599.1 seconds, just under the 600 of the retry delay. The two seconds
  // below bring the sum to 601.1, and the retry must have happened.
  RunFrame(599);
  EXPECT_EQ(interstitials->loads, 1);
  RunFrame(2);
  EXPECT_EQ(interstitials->loads, 2);
  EXPECT_TRUE(ads->IsReady(Network::Interstitial));
  ads.reset();
  // Destroying the manager must also destroy its ads, including the one whose load failed.
  EXPECT_EQ(interstitials->existingAds, 0);
}

}  // namespace
}  // namespace Plotvane
