#pragma once

#include <functional>
#include <map>
#include <string>

#include "ui/common/ModalUI.h"

namespace Plotvane {

/// Dialogs of the story screen: the story's pop-ups, and the menus at the end of a chapter and of an episode.
class GameModalUI : public ModalUI {
 public:
  using ModalUI::ModalUI;
  using Action = std::function<void()>;

  /// Shows a message. Calls `onClose` when the player closes it, but not when `CloseAll` does. Japanese texts
  /// are wrapped at a fixed number of characters.
  void ShowMessage(const std::string& title, const std::string& text, Action onClose);
  /// Asks a question that the player answers with "yes" or "no". The back key answers "no".
  void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action onNo);

  // Menus that stay open until `CloseAll` is called: the back key doesn't close them. Buttons whose action is
  // empty are hidden. `isRestartFree`: whether the player can restart the chapter without a ticket.

  void ShowChapterEnd(bool isRestartFree, Action onRestart, Action onContinue, Action onStoryList);
  /// Shows the menu at the end of an episode.
  void ShowGameEnd(bool isRestartFree, Action onRestartChapter, Action onRestartEpisode,
                   Action onSelectSeason, Action onStoryList);

 private:
  void PushMenu(const std::string& viewName, std::map<std::string, Action> actionsByButton);
};

}  // namespace Plotvane
