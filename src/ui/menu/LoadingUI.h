#pragma once

#include <memory>
#include <string>
#include <vector>

#include "ui/menu/MenuModalUI.h"

namespace Plotvane {

/// Tells the player that the application is at work: a whole screen while it starts and while a chapter's
/// files come, a small mark over everything while the server is asked. Both swallow all taps; the few dialogs
/// that may lie over them are asked here.
class LoadingUI {
 public:
  /// Null and a message when the layout can't be read or lacks something. Its layers lie above those that the
  /// canvas has already. The screen is visible at first.
  static std::unique_ptr<LoadingUI> Create(Ui::Canvas& canvas, LocalizedText& texts, Scheduler& scheduler,
                                           std::string& error);
  ~LoadingUI();

  /// It goes softly, and lets taps through from then on.
  void ShowScreen(bool visible);
  bool IsScreenVisible() const { return isScreenShown; }
  /// The mark stands, under a visible screen unseen, until nobody keeps what this gives.
  [[nodiscard]] std::shared_ptr<const void> ShowHUD();

  /// An empty one is not shown.
  void SetVersion(const std::string& version);
  /// From 0 to 1. Gone with the screen.
  void SetProgress(float fraction);
  void SetDataSize(int doneKb, int totalKb);

  /// One of the options, `chosen` at first: there is no way around the choice. Empty when there are none, or
  /// when the dialog was closed from elsewhere.
  Task<std::string> ShowList(std::string message, std::vector<std::string> options, std::string chosen = "");
  Task<> ShowMessage(std::string caption, std::string message);
  /// Other dialogs that the player must see while nothing else is there.
  MenuModalUI& Modal() { return *modal; }

 private:
  explicit LoadingUI(std::shared_ptr<Ui::Element> root) : root(std::move(root)) {}
  std::string Bind(Ui::Canvas& canvas);
  void FadeOut(float seconds);
  void UpdateHud();

  const std::shared_ptr<Ui::Element> root;
  std::unique_ptr<MenuModalUI> modal;
  Ui::Element *screen = nullptr, *hud = nullptr, *progressBar = nullptr, *progress = nullptr;
  Ui::Text *dataSize = nullptr, *version = nullptr;
  bool isScreenShown = false;
  /// How far the screen has gone, from 0 to 1.
  float faded = 0;
  std::weak_ptr<const void> hudHold;
};

}  // namespace Plotvane
