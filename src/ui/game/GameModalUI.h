#pragma once

#include <functional>
#include <map>
#include <string>

#include "ui/common/ModalUI.h"

namespace Plotvane {

/// The story's pop-ups, and the menus at the end of a chapter and of an episode.
class GameModalUI : public ModalUI {
 public:
  using ModalUI::ModalUI;
  using Action = std::function<void()>;

  /// Japanese messages are set in lines of equally many characters.
  void ShowMessage(const std::string& title, const std::string& text, Action onClose);
  /// The back key says no.
  void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action onNo);

  // These stay open until `CloseAll`, and the back key leaves them alone. A way without an action is not
  // offered.

  /// `isFree`: playing the chapter again costs no ticket.
  void ShowChapterEnd(bool isFree, Action onRestart, Action onContinue, Action onDramaList);
  void ShowGameEnd(bool isFree, Action onRestartChapter, Action onRestartEpisode, Action onSelectSeason,
                   Action onDramaList);

 private:
  void PushMenu(const std::string& view, std::map<std::string, Action> ways);
};

}  // namespace Plotvane
