#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/ui/Canvas.h"
#include "ui/common/LocalizedText.h"
#include "ui/common/ModalUI.h"

namespace Plotvane {

/// The dialogs of the menus. Each is shown when its task starts, and the task ends with the player's answer;
/// with the harmless one when all dialogs are closed.
class MenuModalUI : public ModalUI {
 public:
  /// A layer of its own above all that `parent` holds. Null and a message when the layout can't be read.
  static std::unique_ptr<MenuModalUI> Create(Ui::Canvas& canvas, Ui::Element& parent, LocalizedText& texts,
                                             Scheduler& scheduler, std::string& error);

  Task<> ShowMessage(std::string caption, std::string message);
  Task<bool> ShowConfirm(std::string caption, std::string message);
  /// The same for a yes that can't be taken back: it is never the answer of somebody in a hurry.
  Task<bool> ShowWarning(std::string caption, std::string message);
  /// One of the options, of which `chosen` is marked at first; none when the dialog was closed.
  Task<std::optional<std::string>> ShowList(std::string message, std::vector<std::string> options,
                                            std::string chosen, bool closable);
  /// Letters and digits, `limit` at most; none when the dialog was closed.
  Task<std::optional<std::string>> ShowNameInput(std::string message, std::string text, int limit,
                                                 bool closable);
  Task<> ShowLoginBonus(int rubies);
  Task<> ShowEpisodeBonus(int rubies);
  /// Whether the player wants to get more. An empty message says only that there are too few.
  Task<bool> ShowNotEnoughRuby(std::string message);
  Task<bool> ShowNotEnoughTicket(std::string message);
  /// The number of stars; 0 for none.
  Task<int> ShowReview();
  /// Whether the player follows the picture.
  Task<bool> ShowAd(TexturePtr picture);

 private:
  MenuModalUI(Ui::Element& layer, LocalizedText& texts, Scheduler& scheduler)
      : ModalUI(layer), texts(texts), scheduler(scheduler) {}

  Task<bool> AskForOk(Dialog dialog);
  Task<> ShowPrize(std::string caption, std::string message);

  LocalizedText& texts;
  Scheduler& scheduler;
};

}  // namespace Plotvane
