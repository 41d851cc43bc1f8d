#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "base/Result.h"
#include "ui/menu/MainMenuUI.h"
#include "ui/menu/MenuModalUI.h"
#include "ui/menu/SeasonSelectionUI.h"
#include "ui/menu/SettingsUI.h"
#include "ui/menu/ShopHeaderUI.h"
#include "ui/menu/ShopUI.h"
#include "ui/menu/VideoAdsBtnUI.h"

namespace Plotvane {

/// The user interface over the story: the buttons that open menus, the player's balances of rubies and
/// tickets, the menu screens and their dialogs. One menu screen is shown at a time.
///
/// This class handles the navigation between the screens and the back key. The caller fills the screens with
/// data.
class MenuUI {
 public:
  enum class Screen { Main, Shop, Seasons, GameSettings, UserSettings, GeneralSettings };

  /// Adds the menus above the current layers of the canvas. Returns null and sets `error` if the layout is
  /// invalid or lacks an element.
  static std::unique_ptr<MenuUI> Create(Ui::Canvas& canvas, LocalizedText& texts, Scheduler& scheduler,
                                        const Clock& clock, std::string& error);
  ~MenuUI();

  MainMenuUI& Main() { return *main; }
  ShopUI& Shop() { return *shop; }
  SeasonSelectionUI& Seasons() { return *seasons; }
  SettingsUI& Settings() { return *settings; }
  ShopHeaderUI& Header() { return *header; }
  VideoAdsBtnUI& VideoAdButton() { return *videoAdButton; }
  MenuModalUI& Modal() { return *modal; }
  /// Layer for mini-games, above the menus and below their dialogs.
  Ui::Element& MinigameLayer() { return *games; }

  /// Opens a screen. The settings always have a "back" button to the main menu. The shop and the seasons have
  /// this button only if they were opened from the main menu.
  void Show(Screen screen);
  void ShowShop(ShopUI::Tab tab);
  /// `closable`: whether the player can close the list without selecting a season. If not, the list doesn't
  /// count as an open menu.
  void ShowSeasonSelection(bool closable);
  void CloseMenu(bool byPlayer);
  /// Whether a menu is open. Also true after `CloseMenu` has closed a screen with a "back" button, because
  /// the back key then still opens the main menu.
  bool IsMenuOpen() const;

  void SetVisible(bool visible) { root->SetActive(visible); }
  /// Shows or hides the buttons and balances over the story.
  void SetButtonsVisible(bool visible);
  // Whether the balances of rubies and tickets are shown together with the buttons over the story. The shop
  // shows the balances independently of this.

  void SetRubyHeaderVisible(bool visible);
  void SetTicketHeaderVisible(bool visible);
  bool IsRubyHeaderVisible() const { return rubyHeaderVisible; }
  bool IsTicketHeaderVisible() const { return ticketHeaderVisible; }

  std::function<void()> onMenuOpened;
  /// Called by `CloseMenu` if a menu was open.
  std::function<void(bool byPlayer)> onMenuClosed;
  /// Called when the player has confirmed that they want to exit the application.
  std::function<void()> onExit;
  /// Called for the back key while no menu is open. If it returns false, the player is asked whether to exit
  /// the application.
  std::function<bool()> onBack;
  /// Called when the player has tapped the balance of rubies or tickets. `tab`: the shop's tab that sells
  /// them.
  std::function<void(ShopUI::Tab tab)> onShopRequested;
  /// Called when another screen opens, with its short name for crash reports. Called with an empty name when
  /// the menus close.
  std::function<void(std::string_view name)> onScreenChanged;

 private:
  MenuUI(std::shared_ptr<Ui::Element> root, LocalizedText& texts, Scheduler& scheduler)
      : root(std::move(root)), texts(texts), scheduler(scheduler) {}
  ErrorMessage BindElements(Ui::Canvas& canvas, const Clock& clock);
  ErrorMessage CreateSubviews(Ui::Element& balancePanel, Ui::Button& videoAdElement, const Clock& clock);
  void BindEventHandlers(Ui::Canvas& canvas);
  ErrorMessage BindNavigationButtons(Ui::Element& screen);

  Ui::Element& GetScreenElement(Screen screen) const;
  void ShowSettings(Screen settingsScreen);
  void Open(Screen screen, bool hasBackButton, bool closable);
  void HideScreens();
  void UpdateHeader();
  /// Returns to the main menu if the screen was opened from there, otherwise to the story.
  void GoBack();
  void HandleBackKey();
  Task<> ExitAfterConfirmation();

  const std::shared_ptr<Ui::Element> root;
  LocalizedText& texts;
  Scheduler& scheduler;
  std::optional<MainMenuUI> main;
  std::optional<ShopUI> shop;
  std::optional<SeasonSelectionUI> seasons;
  std::optional<SettingsUI> settings;
  std::optional<ShopHeaderUI> header;
  std::optional<VideoAdsBtnUI> videoAdButton;
  std::unique_ptr<MenuModalUI> modal;
  Ui::Element *screens = nullptr, *backdrop = nullptr, *welcome = nullptr, *offers = nullptr,
              *games = nullptr;
  /// Parent of the buttons that are shown over the story.
  Ui::Element* overlayButtons = nullptr;

  std::optional<Screen> currentScreen;
  bool isClosable = false;
  /// Whether `GoBack` opens the main menu.
  bool returnToMainMenu = false;
  bool rubyHeaderVisible = false, ticketHeaderVisible = false;
};

}  // namespace Plotvane
