#pragma once

#include "ui/common/ModalUI.h"

namespace Plotvane {

/// The story's pop-ups, and the menus at the end of a chapter and of an episode.
class GameModalUI : public ModalUI {
 public:
  using ModalUI::ModalUI;

  /// Japanese messages are set in lines of equally many characters.
  void ShowMessage(const std::string& title, const std::string& text, Action onClose) override;
  /// The back key says no.
  void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action onNo);

  // These stay open until `CloseAll`, and the back key leaves them alone.

  /// `isFree`: playing the chapter again costs no ticket.
  void ShowChapterEnd(bool isFree, Action onRestart, Action onContinue, Action onDramaList);
  /// Without `onSelectSeason` that way is not offered.
  void ShowGameEnd(Action onRestartChapter, Action onRestartEpisode, Action onSelectSeason, Action onDramaList);
};

}  // namespace Plotvane
