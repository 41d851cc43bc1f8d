/*
 * Drives the menus the way a player does, with taps and the back key, and compares what is shown
 * and which callbacks have arrived. The callbacks append to strings, so one comparison proves both
 * their number and their order. Visible elements change with the frames of the canvas while
 * dialogs are tasks of the scheduler, which is why `TapOn` advances both. The layout tests reuse
 * the same fixture, fill the menus with long contents and walk the tree of elements for each
 * combination of language and size.
 */
#include "MenuFixture.h"
#include "platform/ui/ImageView.h"

namespace Plotvane {
namespace {

using Screen = MenuUI::Screen;
using Tab = ShopUI::Tab;

class MenuUITest : public MenuTest {
 protected:
  void SetUp() override {
    MenuTest::SetUp();
    menu->onMenuClosed = [this](bool byPlayer) { closings += byPlayer ? "player " : "program "; };
    menu->onExit = [this] { isExitRequested = true; };
    menu->onBack = [this] { return storyHandlesBackKey; };
    menu->onScreenChanged = [this](std::string_view id) { screenIds += std::string(id) + " "; };
  }

  /// "player " or "program " for each time that the menu was closed, depending on what has closed it.
  std::string closings;
  /// The ids that `onScreenChanged` has received, each followed by a space.
  std::string screenIds;
  bool isExitRequested = false, storyHandlesBackKey = false;
};

TEST_F(MenuUITest, BackKeyClosesSettingsThenMainMenu) {
  TapOn("openMenu");
  menu->Show(Screen::GameSettings);
  PressBackKey();
  EXPECT_TRUE(IsShown("mainMenu"));
  PressBackKey();
  EXPECT_FALSE(IsShown("screens"));
  EXPECT_EQ(closings, "player ");
  // The closed menu reports an empty id, of which only the space remains: "mm ", "gs ", "mm " and
  // " " give two spaces at the end.
  EXPECT_EQ(screenIds, "mm gs mm  ");
}

TEST_F(MenuUITest, ShopOpenedFromStoryReturnsToStory) {
  menu->ShowShop(Tab::Tickets);
  EXPECT_FALSE(IsShown("back"));
  TapOn("closeAll");
  EXPECT_FALSE(IsShown("screens"));
  EXPECT_EQ(closings, "player ");
  EXPECT_EQ(screenIds, "sh  ");
}

TEST_F(MenuUITest, ShopOpenedFromMainMenuReturnsToMainMenu) {
  TapOn("openMenu");
  menu->ShowShop(Tab::Rubies);
  // Switches the tab of the open shop. This must not add a step to the history, otherwise one tap
  // on `back` would stay in the shop.
  menu->ShowShop(Tab::Exchange);
  TapOn("back");
  EXPECT_TRUE(IsShown("mainMenu"));
  EXPECT_EQ(screenIds, "mm sh mm ") << "changing the tab isn't a change of the screen";
}

TEST_F(MenuUITest, BackKeyOpensMainMenuAfterSettingsWereClosed) {
  menu->Show(Screen::UserSettings);
  TapOn("closeAll");
  EXPECT_FALSE(IsShown("screens"));
  EXPECT_TRUE(menu->IsMenuOpen()) << "the back key still leads to the main menu";
  PressBackKey();
  EXPECT_TRUE(IsShown("mainMenu"));
  // The first call closes the main menu, the second finds nothing to close. `onMenuClosed` hears
  // of one closing, yet the two calls add two empty ids, so "mm " is followed by two more spaces.
  menu->CloseMenu(false);
  menu->CloseMenu(false);
  EXPECT_EQ(closings, "player program ") << "closing a closed menu must not be reported";
  EXPECT_EQ(screenIds, "us  mm   ");
}

TEST_F(MenuUITest, BackKeyAsksToExitUnlessStoryHandlesIt) {
  storyHandlesBackKey = true;
  PressBackKey();
  EXPECT_FALSE(menu->Modal().HasOpen());

  storyHandlesBackKey = false;
  // A list that can't be closed gives the back key nothing to close, so the key asks about the
  // exit while the list stays.
  menu->ShowSeasonSelection(false);
  PressBackKey();
  EXPECT_TRUE(IsShown("seasons")) << "this list can't be closed";
  EXPECT_TRUE(menu->Modal().HasOpen());
  WaitForInputDelay();
  PressKey(EditKey::Enter);
  scheduler.Step(FrameSeconds);
  EXPECT_FALSE(menu->Modal().HasOpen());
  EXPECT_FALSE(isExitRequested) << "Enter must not confirm the exit";

  // The first press opens the dialog and the second one closes it without a wait in between, so
  // the input delay must not apply to the back key.
  PressBackKey();
  PressBackKey();
  EXPECT_FALSE(menu->Modal().HasOpen());
  EXPECT_FALSE(isExitRequested) << "the second press cancels the exit";

  PressBackKey();
  TapOn("confirm");
  EXPECT_TRUE(isExitRequested);
}

TEST_F(MenuUITest, ShowsBalancesThatCurrentScreenNeeds) {
  const auto shownBalances = [this] { return std::pair(IsShown("rubies"), IsShown("tickets")); };
  EXPECT_EQ(shownBalances(), std::pair(false, false));
  menu->SetRubyHeaderVisible(true);
  EXPECT_EQ(shownBalances(), std::pair(true, false));
  menu->SetButtonsVisible(false);
  EXPECT_EQ(shownBalances(), std::pair(false, false)) << "balances are hidden together with the buttons";
  menu->SetButtonsVisible(true);
  // The tab decides about the balances while the shop is open: tickets alone here although the
  // ruby header is on, then both for the exchange. The header's own setting has to survive this,
  // since the back key returns to it at the end.
  menu->ShowShop(Tab::Tickets);
  EXPECT_EQ(shownBalances(), std::pair(false, true));
  EXPECT_FALSE(IsShown("ticketPlus")) << "the player is already in the shop";
  TapOn("exchangeTab");
  EXPECT_EQ(shownBalances(), std::pair(true, true));
  PressBackKey();
  EXPECT_EQ(shownBalances(), std::pair(true, false));
  EXPECT_TRUE(IsShown("rubyPlus"));
}

TEST_F(MenuUITest, TappingBalanceRequestsShop) {
  std::optional<Tab> requestedTab;
  menu->onShopRequested = [&](Tab tab) { requestedTab = tab; };
  menu->SetRubyHeaderVisible(true);
  TapOn("rubies");
  EXPECT_EQ(requestedTab, Tab::Rubies);
}

TEST_F(MenuUITest, ShopShowsProductsOfSelectedTab) {
  std::string boughtAmounts;
  const auto product = [&](Tab tab, int amount, bool hotDeal) {
    return ShopUI::Product{
        .tab = tab,
        .priceText = "1 €",
        .amount = amount,
        .hotDeal = hotDeal,
        .onClick = [&boughtAmounts, amount] { boughtAmounts += std::to_string(amount) + " "; }};
  };
  using Products = std::vector<ShopUI::Product>;
  // Six of the seven products are for rubies, so the tiles 0 to 5 have the amounts 10, 20, 30, 40,
  // 50 and 60. The exchange product between them must not shift these indexes. In the ruby tab,
  // both 20 and 30 are marked as hot deals.
  menu->Shop().SetProducts(Products{product(Tab::Rubies, 10, false), product(Tab::Exchange, 1, true),
                                    product(Tab::Rubies, 20, true), product(Tab::Rubies, 30, true),
                                    product(Tab::Rubies, 40, false), product(Tab::Rubies, 50, false),
                                    product(Tab::Rubies, 60, false)});
  menu->ShowShop(Tab::Rubies);
  WaitForInputDelay();
  // A reference to the children of the content element, not a copy. The last check reads it again
  // after the products have been replaced, so the shop has to keep this element and change only
  // its children.
  const auto& tiles = Get("shopContent").Children();
  ASSERT_EQ(tiles.size(), 6u);
  Tap(*tiles[1]);
  Tap(Get("hotDeal"));
  EXPECT_EQ(boughtAmounts, "20 30 ") << "the last of several hot deals must be in the large tile";
  const auto iconOf = [](Ui::Element& tile) { return tile.Find<Ui::ImageView>("icon")->GetTexture(); };
  EXPECT_EQ(iconOf(*tiles[4]), iconOf(*tiles[5])) << "there are only five icons: the last one is repeated";
  EXPECT_EQ(iconOf(Get("hotDeal")), iconOf(*tiles[2])) << "the same product must have the same icon";
  EXPECT_NE(iconOf(Get("hotDeal")), iconOf(*tiles[3]));
  EXPECT_FALSE(IsShown("earnPoints"));

  menu->ShowShop(Tab::Exchange);
  EXPECT_TRUE(IsShown("earnPoints"));
  EXPECT_FALSE(IsShown("hotDeal"));
  menu->Shop().SetProducts(Products{product(Tab::Rubies, 10, false)});
  EXPECT_EQ(tiles.size(), 0u);
}

TEST_F(MenuUITest, SecondTapOnPurchaseDialogDoesNotBuyAgain) {
  int purchases = 0;
  menu->Shop().SetProducts(
      std::vector<ShopUI::Product>{{.tab = Tab::Exchange, .onClick = [&] { ++purchases; }}});
  menu->ShowShop(Tab::Exchange);
  scheduler.Start(menu->Modal().ShowMessage("", "It's yours!"));
  TapOn("ok");
  const Ui::Element& tile = *Get("shopContent").Children().front();
  // 0.6 seconds after the answer, the tile still has to ignore taps. It reacts only after the
  // further input delay below.
  WaitSeconds(0.6f);
  Tap(tile);
  EXPECT_EQ(purchases, 0) << "the tap was meant for the message that has just closed";
  WaitForInputDelay();
  Tap(tile);
  EXPECT_EQ(purchases, 1);
}

TEST_F(MenuUITest, FirstProductIsHotDealIfNoneIsMarked) {
  const std::vector<ShopUI::Product> products{{.tab = Tab::Rubies, .amount = 1},
                                              {.tab = Tab::Rubies, .amount = 2}};
  EXPECT_EQ(ShopUI::FindHotDeal(products, Tab::Rubies), &products[0]);
}

TEST_F(MenuUITest, IgnoresTapsOnCurrentSeason) {
  std::string openedSeasons;
  const auto season = [&](const char* id) {
    return SeasonSelectionUI::Season{.id = id,
                                     .title = "Season " + std::string(id),
                                     .onClick = [&openedSeasons, id] { openedSeasons += id; }};
  };
  // The selection comes before the list. It's made by id and has to apply to seasons that are
  // added later.
  menu->Seasons().SelectSeason("2");
  menu->Seasons().SetSeasons({season("1"), season("2")});
  menu->ShowSeasonSelection(true);
  WaitForInputDelay();
  for (const auto& tile : Get("seasonContent").Children()) Tap(*tile);
  EXPECT_EQ(openedSeasons, "1");
}

TEST_F(MenuUITest, LongSeasonListDoesNotCoverElementsAbove) {
  menu->Seasons().SetSeasons(std::vector<SeasonSelectionUI::Season>(5));
  menu->SetTicketHeaderVisible(true);
  for (const auto& [width, height] : {std::pair{1280, 720}, {720, 1280}, {720, 1000}}) {
    SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height));
    canvas->SetSize(width, height);
    menu->ShowSeasonSelection(/*closable=*/true);
    canvas->LayOutNow();
    // `y` is the lower edge and `Top()` the upper one, so the sheet ends below the balance if its
    // top is less than the `y` of the balance.
    EXPECT_LT(Get("seasonSheet").Bounds().Top(), Get("tickets").Bounds().y);
    EXPECT_FALSE(IsShown("welcome")) << "the story is visible there";

    menu->ShowSeasonSelection(/*closable=*/false);
    canvas->LayOutNow();
    EXPECT_LT(Get("seasonSheet").Bounds().Top(), Get("welcome").Children().front()->Bounds().y);
  }
}

TEST_F(MenuUITest, ShowsTimeUntilNextVideoAdAndTicket) {
  int videoRequests = 0;
  menu->VideoAdButton().onClick = [&] { ++videoRequests; };
  menu->VideoAdButton().SetVisible(true);
  // Timers follow `clock`, not the frames, so they stand still while `TapOn` waits. 3661 seconds
  // are 1 hour, 1 minute and 1 second. Of the 25 hours until the ticket, only the hour beyond the
  // full day is shown.
  menu->VideoAdButton().StartCountdown(3661);
  menu->Header().SetTicketTimer(25 * 3600);
  menu->SetTicketHeaderVisible(true);
  TapOn("video");
  EXPECT_EQ(videoRequests, 0);
  EXPECT_EQ(Get("videoTimer").FindByType<Ui::Text>()->GetText(), "01:01:01");
  EXPECT_EQ(Get("ticketTimer").FindByType<Ui::Text>()->GetText(), "01:00:00") << "whole days aren't shown";
  clock.now += std::chrono::seconds(3661);
  TapOn("video");
  EXPECT_EQ(videoRequests, 1);
  EXPECT_FALSE(IsShown("off"));
  // The ticket needed 90000 seconds, of which 3661 have passed. The 86400 seconds added here
  // exceed the remaining 86339, so the timer has run out.
  clock.now += std::chrono::hours(24);
  RunFrame();
  EXPECT_FALSE(IsShown("ticketTimer"));
}

TEST_F(MenuUITest, SettingsReportOnlyChangesByPlayer) {
  std::string changes;
  SettingsUI& settings = menu->Settings();
  // The second round replaces values that already have a handler.
  for (int round = 0; round < 2; ++round) {
    // Setting a value from the program must not call a handler. In the second round this could be
    // the handler of the first round or the new one, and either would leave a word in `changes`.
    settings.SetSlider(SettingsUI::SliderID::MainVolume, 0.2f,
                       [&](float value) { changes += value > 0.45f && value < 0.55f ? "half " : "? "; });
    settings.SetTextAnimation(true, [&](bool on) { changes += on ? "on " : "off "; });
  }
  menu->Show(Screen::GeneralSettings);
  TapOn("SliderMainVolume");
  TapOn("textAnimation");
  EXPECT_EQ(changes, "half off ");
}

TEST_F(MenuUITest, CopiesUserIdAndShowsConfirmationBriefly) {
  std::string copiedText;
  canvas->copyText = [&](const std::string& text) { copiedText = text; };
  menu->Settings().SetUserId("1234");
  menu->Show(Screen::GeneralSettings);
  TapOn("BtnProfile");
  EXPECT_EQ(copiedText, "1234");
  EXPECT_TRUE(IsShown("copied"));
  for (int i = 0; i < 46; ++i) RunFrame();
  EXPECT_FALSE(IsShown("copied"));
}

/// Appends a description of everything in the visible part of a UI tree that the player can't read or tap:
/// small or hidden controls, missing translations, texts that don't fit. `visibleArea` is the screen, or the
/// content of a scroll view.
void FindLayoutFaults(Ui::Element& element, const Rect& visibleArea, std::string& faults) {
  if (!element.IsActive()) return;
  const Rect& area = element.Bounds();

  constexpr float MinControlSize = 44, RoundingError = 1;
  const bool isControl =
      dynamic_cast<const Ui::Button*>(&element) || dynamic_cast<const Ui::Slider*>(&element);
  // The union with the visible area grows as soon as the element sticks out on any side. On a
  // screen 720 wide, a control from 700 to 750 gives a union 750 wide, which exceeds 721.
  const Rect united = visibleArea.Unite(area);
  const bool isInside = united.width <= visibleArea.width + RoundingError &&
                        united.height <= visibleArea.height + RoundingError;
  if (isControl && std::min(area.width, area.height) < MinControlSize)
    faults += element.name + " is too small; ";
  if (isControl && !isInside) faults += element.name + " isn't completely on the screen; ";

  if (const auto* text = dynamic_cast<const Ui::Text*>(&element)) {
    const std::string& content = text->GetText();
    const bool isKey = content.starts_with("menu.") || content.starts_with("game.");
    if (isKey) faults += content + " has no translation; ";
    const float height = text->ContentHeight(area.width);
    // A text that wraps may prefer more width than it has, so the width counts only for a single
    // line. With a font size of 20, contents lower than 38 are taken for one line.
    const bool isSingleLine = height < 1.9f * text->FontSize();
    const bool isTooHigh = height > area.height + RoundingError;
    const bool isTooWide = isSingleLine && text->PreferredWidth() > area.width + RoundingError;
    if (isTooHigh || isTooWide) faults += "\"" + content + "\" doesn't fit; ";
  }

  // The player can scroll to everything in a scroll view.
  const bool isScrollView = dynamic_cast<const Ui::ScrollView*>(&element) != nullptr;
  // The content may be larger than the screen, so its own bounds become the limit for everything
  // inside. The content is the first child, which each active scroll view must have.
  const Rect& childArea = isScrollView ? element.Children().front()->Bounds() : visibleArea;
  for (const auto& child : element.Children()) FindLayoutFaults(*child, childArea, faults);
}

/// Fixture with long contents in all menus.
class MenuLayoutTest : public MenuUITest {
 protected:
  void SetUp() override {
    MenuUITest::SetUp();
    for (const char* name : {"Restart", "Seasons", "Shop", "Profile", "Settings", "Minigame", "MoreStories",
                             "Facebook", "Twitter", "Instagram", "VKGroup"}) {
      const bool hasBadge = true;
      menu->Main().SetButton(
          name, [] {}, hasBadge);
    }
    menu->Header().SetRubies(123456);
    menu->Header().SetTickets(9999);
    menu->Header().SetTicketTimer(5000);
    menu->Settings().SetUserId("12345678901234567890");
    menu->Settings().SetNickname("WWWWWWWWWW");
    menu->Settings().SetLanguage("Português (Brasil)");
    menu->Settings().CopyUserId();
    menu->VideoAdButton().SetVisible(true);
  }

  /// Checks what is currently visible. `screen` describes it for error messages.
  void Check(const std::string& screen) {
    // No frame runs between showing a screen and checking it, so the layout has to be brought up
    // to date here.
    canvas->LayOutNow();
    std::string faults;
    FindLayoutFaults(canvas->Root(), canvas->Root().Bounds(), faults);
    EXPECT_EQ(faults, "") << screen;
  }
  void CheckScreens() {
    for (const Screen screen : {Screen::Main, Screen::Seasons, Screen::GameSettings, Screen::UserSettings,
                                Screen::GeneralSettings}) {
      menu->Show(screen);
      Check("screen " + std::to_string(static_cast<int>(screen)));
    }
    for (const Tab tab : {Tab::Rubies, Tab::Tickets, Tab::Exchange}) {
      menu->ShowShop(tab);
      Check("shop tab " + std::to_string(static_cast<int>(tab)));
    }
  }
  template <class T>
  void CheckDialog(const std::string& name, Task<T> dialog) {
    const auto answer = StartDialog(std::move(dialog));
    Check(name);
    menu->Modal().CloseAll();
    // Lets the task of the closed dialog continue without time passing, so that it doesn't reach
    // into the next check.
    scheduler.Step(0);
  }
  void CheckDialogs() {
    // The exchange tab, which `CheckScreens` has left open, lies below the dialogs. `Check` starts
    // at the root and looks at whatever is active in both.
    MenuModalUI& modal = menu->Modal();
    CheckDialog("confirm",
                modal.ShowConfirm(texts.Get("BUTTON_RESTART_GAME"), texts.Get("EPISODE_DATA_RESET")));
    CheckDialog("name", modal.ShowNameInput(texts.Get("SETTING_NAME"), "", 10, true));
    CheckDialog("not enough rubies", modal.ShowNotEnoughRuby(""));
    CheckDialog("not enough tickets", modal.ShowNotEnoughTicket(""));
    CheckDialog("review", modal.ShowReview());
    CheckDialog("list", modal.ShowList(texts.Get("CHOOSE_LANGUAGE"), {"English", "日本語"}, "", true));
  }
};

TEST_F(MenuLayoutTest, TextsAndControlsFitInEveryLanguageAndScreenSize) {
  for (const char* language : {"en", "ru", "ja"}) {
    // The menus are created once and go through the changes of language and size while they exist.
    // 3 languages, 5 sizes, 8 screens and tabs and 6 dialogs lead to 3 * 5 * (8 + 6) = 210 checks.
    texts.SetI18N(LocalizedText::BuiltInTexts(language));
    for (const auto& [width, height] :
         {std::pair{720, 1280}, {1280, 720}, {360, 640}, {960, 720}, {800, 900}}) {
      SCOPED_TRACE(std::string(language) + ", " + std::to_string(width) + " x " + std::to_string(height));
      canvas->SetSize(width, height);
      CheckScreens();
      CheckDialogs();
    }
  }
}

}  // namespace
}  // namespace Plotvane
