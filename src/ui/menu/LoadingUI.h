#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/Result.h"
#include "ui/menu/MenuModalUI.h"

namespace Plotvane {

/// Shows that the player has to wait. The loading screen covers everything while the application starts and
/// while the files of a chapter are loaded. A small loading indicator is shown while the application waits
/// for the server. Both block all taps.
class LoadingUI {
 public:
  /// Adds the loading screen above the current layers of the canvas. It is initially visible. Returns null
  /// and sets `error` if the layout is invalid or lacks an element.
  static std::unique_ptr<LoadingUI> Create(Ui::Canvas& canvas, LocalizedText& texts, Scheduler& scheduler,
                                           std::string& error);
  ~LoadingUI();

  /// Shows the loading screen immediately.
  void ShowScreen();
  /// Lets the loading screen fade out. During the fade-out, taps already reach the screens below.
  void HideScreen();
  bool IsScreenVisible() const { return isScreenShown; }
  using LoadingIndicatorLock = std::shared_ptr<const void>;
  /// Shows the loading indicator until all returned locks are destroyed. The indicator is hidden while the
  /// loading screen is visible.
  [[nodiscard]] LoadingIndicatorLock ShowHUD();

  /// Sets the version shown on the loading screen. An empty string hides it.
  void SetVersion(const std::string& version);
  /// Shows the progress bar until the loading screen closes. `fraction` goes from 0 to 1.
  void SetProgress(float fraction);
  /// Shows the progress of a download in megabytes, or hides it if `totalKb` is 0.
  void SetDataSize(int downloadedKb, int totalKb);

  /// Lets the player select one of the options. `preselected`: the option that is selected initially. The
  /// player can't cancel; the result is empty only if there are no options or if the application closes the
  /// dialog.
  Task<std::string> ShowList(std::string message, std::vector<std::string> options,
                             std::string preselected = "");
  Task<> ShowMessage(std::string caption, std::string message);
  /// Dialogs above the loading screen and the loading indicator.
  MenuModalUI& Modal() { return *modal; }

 private:
  explicit LoadingUI(std::shared_ptr<Ui::Element> root) : root(std::move(root)) {}
  ErrorMessage BindElements(Ui::Canvas& canvas);
  void UpdateFadeOut(float seconds);
  void UpdateLoadingIndicator();

  const std::shared_ptr<Ui::Element> root;
  std::unique_ptr<MenuModalUI> modal;
  Ui::Element *screen = nullptr, *loadingIndicator = nullptr, *progressBar = nullptr, *progress = nullptr;
  Ui::Text *dataSize = nullptr, *version = nullptr;
  bool isScreenShown = false;
  /// Progress of the screen's fade-out, from 0 to 1.
  float fadeProgress = 0;
  /// Expires when the loading indicator is no longer needed.
  std::weak_ptr<const void> currentIndicatorLock;
};

}  // namespace Plotvane
