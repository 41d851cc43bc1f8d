#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/ui/Canvas.h"
#include "ui/common/LocalizedText.h"
#include "ui/common/ModalUI.h"

namespace Plotvane {

/// The dialogs of the menus. Each function returns a task that shows a dialog and completes with the player's
/// answer. If the application closes the dialog, the result is the same as if the player had declined.
class MenuModalUI : public ModalUI {
 public:
  /// Adds a layer for the dialogs above the current children of `parent`. Returns null and sets `error` if
  /// the layout can't be read.
  static std::unique_ptr<MenuModalUI> Create(Ui::Canvas& canvas, Ui::Element& parent, LocalizedText& texts,
                                             Scheduler& scheduler, std::string& error);

  Task<> ShowMessage(std::string caption, std::string message);
  /// Returns whether the player has confirmed.
  Task<bool> ShowConfirm(std::string caption, std::string message);
  /// Like `ShowConfirm`, for actions that can't be undone. The Enter key activates "no" instead of "yes".
  Task<bool> ShowConfirmWithWarning(std::string caption, std::string warning);
  /// Returns the option that the player has selected. Returns nothing if the dialog was closed.
  /// `preselected`: the option that is selected initially. `closable`: whether the player can close the
  /// dialog without an answer.
  Task<std::optional<std::string>> ShowList(std::string message, std::vector<std::string> options,
                                            std::string preselected, bool closable);
  /// Asks for a name of at most `limit` letters and digits. `text` is the current name. Returns nothing if
  /// the dialog was closed.
  Task<std::optional<std::string>> ShowNameInput(std::string message, std::string text, int limit,
                                                 bool closable);
  Task<> ShowLoginBonus(int rubies);
  /// Shows how many rubies the player has earned by completing a chapter.
  Task<> ShowEpisodeBonus(int rubies);
  // These functions return whether the player wants to get more rubies or tickets. If `message` is empty,
  // the dialogs show a default message.

  Task<bool> ShowNotEnoughRuby(std::string message);
  Task<bool> ShowNotEnoughTicket(std::string message);
  /// Asks the player to rate the story. Returns the number of stars, from 1 to 5, or 0 without a rating.
  Task<int> ShowReview();
  /// Shows an ad. Returns true if the player chooses to open its link.
  Task<bool> ShowAd(TexturePtr picture);

 private:
  MenuModalUI(Ui::Element& layer, LocalizedText& texts, Scheduler& scheduler)
      : ModalUI(layer), texts(texts), scheduler(scheduler) {}

  /// Shows a dialog and returns whether the player has closed it with its "ok" button.
  Task<bool> AskForConfirmation(Dialog dialog);
  Task<> ShowPrize(std::string caption, std::string message);

  LocalizedText& texts;
  Scheduler& scheduler;
};

}  // namespace Plotvane
