#include "MenuTest.h"
#include "platform/ui/ImageView.h"

namespace Plotvane {
namespace {

using Screen = MenuUI::Screen;
using Tab = ShopUI::Tab;

class MenuUITest : public MenuTest {
 protected:
  void SetUp() override {
    MenuTest::SetUp();
    menu->onMenuClosed = [this](bool byPlayer) { closed += byPlayer ? "player " : "program "; };
    menu->onExit = [this] { exits = true; };
    menu->onBack = [this] { return storyTakesBack; };
    menu->onScreenChanged = [this](std::string_view id) { screens += std::string(id) + " "; };
  }

  std::string closed, screens;
  bool exits = false, storyTakesBack = false;
};

TEST_F(MenuUITest, BackLeadsWhereThePlayerCameFrom) {
  Press("openMenu");
  menu->Show(Screen::GameSettings);
  PressBackKey();
  EXPECT_TRUE(IsShown("mainMenu"));
  PressBackKey();
  EXPECT_FALSE(IsShown("screens"));
  EXPECT_EQ(closed, "player ");

  menu->ShowShop(Tab::Tickets);
  EXPECT_FALSE(IsShown("back"));
  Press("closeAll");
  EXPECT_FALSE(IsShown("screens")) << "a shop that was opened in the story leads back to it";

  Press("openMenu");
  menu->ShowShop(Tab::Rubies);
  menu->ShowShop(Tab::Exchange);
  Press("back");
  EXPECT_TRUE(IsShown("mainMenu"));
  menu->Show(Screen::UserSettings);
  Press("closeAll");
  EXPECT_FALSE(IsShown("screens"));
  EXPECT_TRUE(menu->IsMenuOpen()) << "it still knows the way back";
  PressBackKey();
  EXPECT_TRUE(IsShown("mainMenu"));
  menu->CloseMenu(false);
  menu->CloseMenu(false);
  EXPECT_EQ(closed, "player player player program ");
  EXPECT_EQ(screens, "mm gs mm  sh  mm sh mm us  mm   ");
}

TEST_F(MenuUITest, WithoutAMenuTheBackKeyIsTheStorysAndThenAsksToLeave) {
  storyTakesBack = true;
  PressBackKey();
  EXPECT_FALSE(menu->Modal().HasOpen());
  storyTakesBack = false;
  menu->ShowSeasonSelection(false);
  PressBackKey();
  EXPECT_TRUE(IsShown("seasons")) << "it can't be closed";
  EXPECT_TRUE(menu->Modal().HasOpen());
  WaitForInputDelay();
  Type(EditKey::Enter);
  scheduler.Step(FrameSeconds);
  EXPECT_FALSE(menu->Modal().HasOpen() || exits) << "who only presses on stays";
  PressBackKey();
  PressBackKey();
  EXPECT_FALSE(menu->Modal().HasOpen() || exits);
  PressBackKey();
  Press("confirm");
  EXPECT_TRUE(exits);
}

TEST_F(MenuUITest, BalancesShowWhereTheyMatter) {
  const auto balances = [this] { return std::pair(IsShown("rubies"), IsShown("tickets")); };
  EXPECT_EQ(balances(), std::pair(false, false));
  menu->SetRubyHeaderVisible(true);
  EXPECT_EQ(balances(), std::pair(true, false));
  menu->SetButtonsVisible(false);
  EXPECT_EQ(balances(), std::pair(false, false)) << "a mini-game is open";
  menu->SetButtonsVisible(true);
  menu->ShowShop(Tab::Tickets);
  EXPECT_EQ(balances(), std::pair(false, true));
  Press("exchangeTab");
  EXPECT_EQ(balances(), std::pair(true, true));
  PressBackKey();
  EXPECT_EQ(balances(), std::pair(true, false));

  std::optional<Tab> wanted;
  menu->onShopRequested = [&](Tab tab) { wanted = tab; };
  Press("rubies");
  EXPECT_EQ(wanted, Tab::Rubies);
}

TEST_F(MenuUITest, TheShopShowsWhatItWasGiven) {
  std::string bought;
  const auto product = [&](Tab tab, int amount, bool hot) {
    return ShopUI::Product{
        .tab = tab, .priceText = "1 €", .amount = amount, .hotDeal = hot, .onClick = [&bought, amount] {
          bought += std::to_string(amount) + " ";
        }};
  };
  using Products = std::vector<ShopUI::Product>;
  menu->Shop().SetProducts(Products{product(Tab::Rubies, 10, false), product(Tab::Exchange, 1, true),
                                    product(Tab::Rubies, 20, true), product(Tab::Rubies, 30, true),
                                    product(Tab::Rubies, 40, false)});
  menu->ShowShop(Tab::Rubies);
  WaitForInputDelay();
  const auto& tiles = Get("shopContent").Children();
  ASSERT_EQ(tiles.size(), 4u);
  Tap(*tiles[1]);
  Tap(Get("hotDeal"));
  EXPECT_EQ(bought, "20 30 ") << "of several hot deals the last one";
  EXPECT_EQ(tiles[2]->Find<Ui::ImageView>("icon")->GetTexture(),
            tiles[3]->Find<Ui::ImageView>("icon")->GetTexture());
  EXPECT_FALSE(IsShown("earnPoints"));

  menu->ShowShop(Tab::Exchange);
  EXPECT_TRUE(IsShown("earnPoints"));
  EXPECT_FALSE(IsShown("hotDeal"));
  menu->Shop().SetProducts(Products{product(Tab::Rubies, 10, false)});
  EXPECT_EQ(tiles.size(), 0u);
  menu->ShowShop(Tab::Rubies);
  EXPECT_EQ(ShopUI::FindHotDeal({product(Tab::Rubies, 1, false), product(Tab::Rubies, 2, false)}, Tab::Rubies)
                ->amount,
            1);
}

TEST_F(MenuUITest, TheMarkedSeasonIsNotOpenedAgain) {
  std::string opened;
  const auto season = [&](const char* id) {
    return SeasonSelectionUI::Season{
        .id = id, .title = "Part " + std::string(id), .onClick = [&opened, id] { opened += id; }};
  };
  menu->Seasons().SelectSeason("2");
  menu->Seasons().SetSeasons({season("1"), season("2")});
  menu->ShowSeasonSelection(true);
  WaitForInputDelay();
  for (const auto& tile : Get("seasonContent").Children()) Tap(*tile);
  EXPECT_EQ(opened, "1");
}

TEST_F(MenuUITest, ManySeasonsLeaveTheBalancesFree) {
  menu->Seasons().SetSeasons(std::vector<SeasonSelectionUI::Season>(5));
  menu->SetTicketHeaderVisible(true);
  menu->ShowSeasonSelection(true);
  for (const auto& [width, height] : {std::pair{1280, 720}, {720, 1280}, {720, 1000}}) {
    canvas->SetSize(width, height);
    canvas->LayOutNow();
    EXPECT_LT(Get("seasons").Area().Top(), Get("tickets").Area().y) << width;
  }
}

TEST_F(MenuUITest, CountsDownToTheNextVideoAndTicket) {
  int videos = 0;
  menu->VideoButton().onClick = [&] { ++videos; };
  menu->VideoButton().SetVisible(true);
  menu->VideoButton().SetTimer(3661);
  menu->Header().SetTicketTimer(25 * 3600);
  menu->SetTicketHeaderVisible(true);
  Press("video");
  EXPECT_EQ(videos, 0);
  EXPECT_EQ(Get("videoTimer").FindByType<Ui::Text>()->GetText(), "01:01:01");
  EXPECT_EQ(Get("ticketTimer").FindByType<Ui::Text>()->GetText(), "01:00:00") << "days are left out";
  clock.now += std::chrono::seconds(3661);
  Press("video");
  EXPECT_EQ(videos, 1);
  EXPECT_FALSE(IsShown("off"));
  clock.now += std::chrono::hours(24);
  Frame();
  EXPECT_FALSE(IsShown("ticketTimer"));
}

TEST_F(MenuUITest, SettingsTellOfThePlayersChangesAlone) {
  std::string changes, copied;
  canvas->copyText = [&](const std::string& text) { copied = text; };
  SettingsUI& settings = menu->Settings();
  for (int round = 0; round < 2; ++round) {
    settings.SetSlider(SettingsUI::SliderID::MainVolume, 0.2f,
                       [&](float value) { changes += value > 0.45f && value < 0.55f ? "half " : "? "; });
    settings.SetTextAnimation(true, [&](bool on) { changes += on ? "on " : "off "; });
  }
  settings.SetUserId("1234");
  menu->Show(Screen::GeneralSettings);
  Press("SliderMainVolume");
  Press("textAnimation");
  EXPECT_EQ(changes, "half off ");
  Press("BtnProfile");
  EXPECT_EQ(copied, "1234");
  EXPECT_TRUE(IsShown("copied"));
  for (int i = 0; i < 46; ++i) Frame();
  EXPECT_FALSE(IsShown("copied"));
}

/// What an element lacks to be read or tapped, for all that is shown.
void Examine(Ui::Element& element, const Rect& screen, std::string& faults) {
  if (!element.IsActive()) return;
  const Rect& area = element.Area();
  const Rect with = screen.Unite(area);
  const bool isTapped = element.Is<Ui::Button>() || element.Is<Ui::Slider>();
  if (isTapped && std::min(area.width, area.height) < 44) faults += element.name + " is too small; ";
  if (isTapped && (with.width > screen.width + 1 || with.height > screen.height + 1))
    faults += element.name + " leaves the screen; ";
  if (const auto* text = dynamic_cast<const Ui::Text*>(&element)) {
    if (text->GetText().starts_with("menu.") || text->GetText().starts_with("game."))
      faults += text->GetText() + " has no text; ";
    const bool isOneLine = text->ContentHeight(area.width) < 1.9f * text->FontSize();
    if (text->ContentHeight(area.width) > area.height + 1 ||
        (isOneLine && text->PreferredWidth() > area.width + 1))
      faults += "\"" + text->GetText() + "\" is cut; ";
  }
  // What is scrolled may lie outside.
  const Rect& room = element.Is<Ui::ScrollView>() ? element.Children().front()->Area() : screen;
  for (const auto& child : element.Children()) Examine(*child, room, faults);
}

TEST_F(MenuUITest, AllIsReadAndReachedInEveryLanguageAndShape) {
  for (const char* name : {"Restart", "Seasons", "Shop", "Profile", "Settings", "Minigame", "MoreStories",
                           "Facebook", "Twitter", "Instagram", "VKGroup"})
    menu->Main().SetButton(
        name, [] {}, true);
  menu->Header().SetRubies(123456);
  menu->Header().SetTickets(9999);
  menu->Header().SetTicketTimer(5000);
  menu->Settings().SetUserId("12345678901234567890");
  menu->Settings().CopyUserId();
  menu->VideoButton().SetVisible(true);
  MenuModalUI& modal = menu->Modal();
  for (const char* language : {"en", "ru", "ja"}) {
    texts.SetI18N(LocalizedText::BuiltInTexts(language));
    for (const auto& [width, height] :
         {std::pair{720, 1280}, {1280, 720}, {360, 640}, {960, 720}, {800, 900}}) {
      canvas->SetSize(width, height);
      const auto check = [&, width = width](const std::string& what) {
        canvas->LayOutNow();
        std::string faults;
        Examine(canvas->Root(), canvas->Root().Area(), faults);
        EXPECT_EQ(faults, "") << what << ", " << language << ", " << width;
      };
      for (const Screen screen : {Screen::Main, Screen::Seasons, Screen::GameSettings, Screen::UserSettings,
                                  Screen::GeneralSettings}) {
        menu->Show(screen);
        check("screen " + std::to_string(static_cast<int>(screen)));
      }
      for (const Tab tab : {Tab::Rubies, Tab::Tickets, Tab::Exchange}) {
        menu->ShowShop(tab);
        check("tab " + std::to_string(static_cast<int>(tab)));
      }
      const auto ask = [&](auto question, const char* what) {
        const auto answer = Ask(std::move(question));
        check(what);
        modal.CloseAll();
        scheduler.Step(0);
      };
      ask(modal.ShowConfirm(texts.Get("BUTTON_RESTART_GAME"), texts.Get("EPISODE_DATA_RESET")), "confirm");
      ask(modal.ShowNameInput(texts.Get("SETTING_NAME"), "", 10, true), "name");
      ask(modal.ShowNotEnoughRuby(""), "no rubies");
      ask(modal.ShowNotEnoughTicket(""), "no tickets");
      ask(modal.ShowReview(), "review");
      ask(modal.ShowList(texts.Get("CHOOSE_LANGUAGE"), {"English", "日本語"}, "", true), "list");
    }
  }
}

}  // namespace
}  // namespace Plotvane
