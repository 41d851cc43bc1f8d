#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "ui/menu/MainMenuUI.h"
#include "ui/menu/MenuModalUI.h"
#include "ui/menu/SeasonSelectionUI.h"
#include "ui/menu/SettingsUI.h"
#include "ui/menu/ShopHeaderUI.h"
#include "ui/menu/ShopUI.h"
#include "ui/menu/VideoAdsBtnUI.h"

namespace Plotvane {

/// The menus that lie over the story: one screen at a time, the buttons that lead to them, the player's
/// balances, and dialogs above all of it. It decides what closing and the back key do, and knows no game
/// data.
class MenuUI {
 public:
  enum class Screen { Main, Shop, Seasons, GameSettings, UserSettings, GeneralSettings };

  /// Null and a message when the layout can't be read or lacks something. Its layers lie above those that the
  /// canvas has already.
  static std::unique_ptr<MenuUI> Create(Ui::Canvas& canvas, LocalizedText& texts, Scheduler& scheduler,
                                        const Clock& clock, std::string& error);
  ~MenuUI();

  MainMenuUI& Main() { return *main; }
  ShopUI& Shop() { return *shop; }
  SeasonSelectionUI& Seasons() { return *seasons; }
  SettingsUI& Settings() { return *settings; }
  ShopHeaderUI& Header() { return *header; }
  VideoAdsBtnUI& VideoButton() { return *videoButton; }
  MenuModalUI& Modal() { return *modal; }
  /// Layer for mini-games, above the menus and below their dialogs.
  Ui::Element& MinigameLayer() { return *games; }

  /// The settings lead back to the main menu, wherever they were opened.
  void Show(Screen screen);
  void ShowShop(ShopUI::Tab tab);
  /// A list that can't be closed counts as no open menu.
  void ShowSeasonSelection(bool closable);
  void CloseMenu(bool byPlayer);
  /// Also while a closed menu still knows the way back to the main menu.
  bool IsMenuOpen() const;

  void SetVisible(bool visible) { root->SetActive(visible); }
  /// The buttons and balances over the story.
  void SetButtonsVisible(bool visible);
  // Balances that stay in sight outside of the shop.
  void SetRubyHeaderVisible(bool visible);
  void SetTicketHeaderVisible(bool visible);
  bool IsHeaderKeptVisible() const { return rubyHeaderVisible || ticketHeaderVisible; }

  std::function<void()> onMenuOpened;
  /// Only when a menu was open.
  std::function<void(bool byPlayer)> onMenuClosed;
  /// The player wants to leave, and has confirmed it.
  std::function<void()> onExit;
  /// The back key while no menu is open. True takes it.
  std::function<bool()> onBack;
  /// The player has tapped on a button that leads to the shop.
  std::function<void(ShopUI::Tab)> onShopRequested;
  /// Called with the short name of the current screen, for crash reports. Empty if all menus are closed.
  std::function<void(std::string_view)> onScreenChanged;

 private:
  MenuUI(std::shared_ptr<Ui::Element> root, LocalizedText& texts, Scheduler& scheduler)
      : root(std::move(root)), texts(texts), scheduler(scheduler) {}
  std::string Bind(Ui::Canvas& canvas, const Clock& clock);

  Ui::Element& LayerOf(Screen screen) const;
  void Open(Screen screen, bool leadsBack, bool closable);
  void HideScreens();
  void UpdateHeader();
  void Close();
  bool OnBackKey();
  Task<> AskToLeave();

  const std::shared_ptr<Ui::Element> root;
  LocalizedText& texts;
  Scheduler& scheduler;
  std::optional<MainMenuUI> main;
  std::optional<ShopUI> shop;
  std::optional<SeasonSelectionUI> seasons;
  std::optional<SettingsUI> settings;
  std::optional<ShopHeaderUI> header;
  std::optional<VideoAdsBtnUI> videoButton;
  std::unique_ptr<MenuModalUI> modal;
  Ui::Element *screens = nullptr, *backdrop = nullptr, *buttons = nullptr, *offers = nullptr,
              *games = nullptr;

  std::optional<Screen> shown;
  bool isClosable = false;
  bool returnToMainMenu = false;
  bool rubyHeaderVisible = false, ticketHeaderVisible = false;
};

}  // namespace Plotvane
