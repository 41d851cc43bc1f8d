#include <gmock/gmock.h>

#include "RecordingCrashReports.h"
#include "services/AdsManager.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using Network = AdsManager::Network;

struct Videos : RewardedVideoNetwork {
  int loads = 0, shows = 0;
  void Initialize(const std::string&) override { listener->OnInitialized(); }
  void Load(const std::string& placement) override { loads += placement == "rewardedVideo"; }
  void Show(const std::string& placement) override { shows += placement == "rewardedVideo"; }
};

struct Wall : OfferwallNetwork {
  bool connected = false;
  std::vector<std::string> log;
  bool IsConnected() const override { return connected; }
  void SetUserId(const std::string& userId) override { log.push_back("user " + userId); }
  void Request(const std::string& placement) override { log.push_back("request " + placement); }
  void ShowContent(const std::string& placement) override { log.push_back("show " + placement); }
  void ShowEarnedCurrencyAlert() override {}
  void CompleteRewardRequest(const std::string&) override {}
};

struct Interstitials : InterstitialNetwork {
  struct Advert : Unit {
    Interstitials& network;
    explicit Advert(Interstitials& network) : network(network) {}
    ~Advert() override { --network.alive; }
    void Load() override { ++network.loads; }
    bool IsLoaded() const override { return network.loaded; }
    void Show() override {}
  };
  bool loaded = true;
  int alive = 0, loads = 0;
  std::vector<Unit*> made;
  std::unique_ptr<Unit> Create(const std::string&) override {
    ++alive;
    auto advert = std::make_unique<Advert>(*this);
    made.push_back(advert.get());
    return advert;
  }
};

struct AdsManagerTest : testing::Test {
  Scheduler scheduler;
  RecordingCrashReports notes;
  std::shared_ptr<Videos> videos = std::make_shared<Videos>();
  std::shared_ptr<Wall> wall = std::make_shared<Wall>();
  std::shared_ptr<Interstitials> interstitials = std::make_shared<Interstitials>();
  ExternalServices externalServices;
  ServiceSettings settings{.rewardedVideoGameId = "1",
                           .offerwallKey = "2",
                           .interstitialKey = "3",
                           .interstitialUnitId = "4",
                           .segmentedInterstitialUnitId = ""};
  std::unique_ptr<AdsManager> ads;
  std::vector<std::string> ends;

  void Open() {
    externalServices.rewardedVideos = videos;
    externalServices.offerwall = wall;
    externalServices.interstitials = interstitials;
    ads = std::make_unique<AdsManager>(scheduler, externalServices, settings, notes.metadata, "mia");
    Frame();
  }
  void Frame(double seconds = 0.1) {
    scheduler.Step(seconds);
    scheduler.EndFrame();
  }
  void Show(Network kind, const std::string& name = "") {
    ads->Show(
        kind, [=, this] { ends.push_back(name + "seen"); }, [=, this] { ends.push_back(name + "not"); });
  }
  std::vector<std::string> Ends() {
    Frame();
    return std::exchange(ends, {});
  }
};

TEST_F(AdsManagerTest, WithoutKeysThereIsNoAdvert) {
  settings = {};
  Open();
  EXPECT_EQ(ads->FirstReadyNetwork(), Network::None);
  for (const Network kind : {Network::None, Network::RewardedVideo, Network::SegmentedInterstitial}) {
    Show(kind);
    EXPECT_THAT(ends, ElementsAre()) << "not inside the call";
    EXPECT_THAT(Ends(), ElementsAre("not"));
  }
  ads->ShowOfferwall([] {}, [&] { ends.push_back("no wall"); });
  EXPECT_THAT(ends, ElementsAre("no wall"));
}

TEST_F(AdsManagerTest, ARewardedVideoCountsWhenItWasWatched) {
  Open();
  EXPECT_FALSE(ads->IsReady(Network::RewardedVideo));
  for (const bool watched : {true, false}) {
    videos->listener->OnLoaded();
    EXPECT_EQ(ads->FirstReadyNetwork(), Network::RewardedVideo);
    Show(Network::RewardedVideo);
    EXPECT_EQ(notes.values["ad"].back(), "ua");
    EXPECT_FALSE(ads->IsReady(Network::RewardedVideo));
    EXPECT_THAT(Ends(), ElementsAre());
    videos->listener->OnFinished(watched);
    videos->listener->OnFinished(true);
    EXPECT_EQ(notes.values["ad"].back(), "");
    EXPECT_THAT(ends, ElementsAre()) << "only at the end of the frame";
    EXPECT_THAT(Ends(), ElementsAre(watched ? "seen" : "not"));
  }
  videos->listener->OnLoaded();
  Show(Network::RewardedVideo);
  videos->listener->OnShowFailed();
  EXPECT_THAT(Ends(), ElementsAre("not"));
  EXPECT_EQ(videos->shows, 3);
}

TEST_F(AdsManagerTest, ASecondAdvertTakesThePlaceOfTheFirst) {
  Open();
  videos->listener->OnLoaded();
  Show(Network::RewardedVideo, "first ");
  Show(Network::Interstitial, "second ");
  videos->listener->OnFinished(true);
  EXPECT_THAT(Ends(), ElementsAre()) << "the first one's end is not the second one's";
  interstitials->made.back()->listener->OnPaid(*interstitials->made.back());
  EXPECT_THAT(Ends(), ElementsAre("second seen"));
}

TEST_F(AdsManagerTest, TheOfferWallAnswersAtOnceItsVideosLater) {
  Open();
  wall->connected = true;
  wall->listener->OnConnected();
  const auto open = [&] {
    ads->ShowOfferwall([&] { ends.push_back("closed"); }, [&] { ends.push_back("none"); });
  };
  open();
  EXPECT_EQ(notes.values["ad"].back(), "tjw");
  wall->listener->OnRequested("OfferWall", true);
  wall->listener->OnDismissed("OfferWall");
  wall->listener->OnDismissed("OfferWall");
  EXPECT_THAT(std::exchange(ends, {}), ElementsAre("closed"));
  open();
  wall->listener->OnRequested("OfferWall", false);
  EXPECT_THAT(std::exchange(ends, {}), ElementsAre("none"));
  open();
  wall->listener->OnRequestFailed("OfferWall");
  EXPECT_THAT(std::exchange(ends, {}), ElementsAre("none"));

  Show(Network::OfferwallVideo);
  wall->listener->OnRequested("rewardedVideo", true);
  wall->listener->OnVideoComplete("rewardedVideo");
  wall->listener->OnDismissed("rewardedVideo");
  EXPECT_THAT(Ends(), ElementsAre("seen"));
  Show(Network::OfferwallVideo);
  wall->listener->OnVideoError();
  EXPECT_THAT(Ends(), ElementsAre("not"));
  EXPECT_THAT(wall->log, ElementsAre("user mia", "request OfferWall", "show OfferWall", "request OfferWall",
                                     "request OfferWall", "request rewardedVideo", "show rewardedVideo",
                                     "request rewardedVideo"));
}

TEST_F(AdsManagerTest, AnInterstitialCountsWhenItHasPaid) {
  Open();
  const auto tell = [&](void (InterstitialNetwork::Unit::IListener::*event)(InterstitialNetwork::Unit&)) {
    InterstitialNetwork::Unit& advert = *interstitials->made.back();
    (advert.listener->*event)(advert);
    return &advert;
  };
  using Events = InterstitialNetwork::Unit::IListener;
  EXPECT_FALSE(ads->IsReady(Network::SegmentedInterstitial)) << "it has no unit";

  Show(Network::Interstitial);
  auto* shown = tell(&Events::OnPaid);
  EXPECT_THAT(Ends(), ElementsAre("seen"));
  shown->listener->OnClosed(*shown);
  EXPECT_EQ(interstitials->loads, 2) << "its successor stays";
  Show(Network::Interstitial);
  EXPECT_THAT(Ends(), ElementsAre());
  tell(&Events::OnClosed);
  EXPECT_THAT(Ends(), ElementsAre("not"));
  EXPECT_EQ(interstitials->loads, 3);

  tell(&Events::OnLoadFailed);
  EXPECT_FALSE(ads->IsReady(Network::Interstitial));
  Frame();
  Frame(599);
  EXPECT_EQ(interstitials->loads, 3);
  Frame(2);
  EXPECT_EQ(interstitials->loads, 4);
  EXPECT_TRUE(ads->IsReady(Network::Interstitial));
  ads.reset();
  EXPECT_EQ(interstitials->alive, 0);
}

}  // namespace
}  // namespace Plotvane
