#include "ui/game/GameModalUI.h"

#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

constexpr int JapaneseCharsPerLine = 16;

}  // namespace

void GameModalUI::ShowMessage(const std::string& title, const std::string& text, Action onClose) {
  Push(MakeMessage(title, NonBreakingText::WrapJapanese(text, JapaneseCharsPerLine)),
       [onClose = std::move(onClose)](const std::string& button) {
         const bool isAnswered = !button.empty();
         if (isAnswered && onClose) onClose();
       });
}

void GameModalUI::ShowYesNoModal(const std::string& title, const std::string& text, Action onYes,
                                 Action onNo) {
  Push(MakeConfirmation(title, text),
       [onYes = std::move(onYes), onNo = std::move(onNo)](const std::string& button) {
         const bool isAnswered = !button.empty();
         const Action& action = button == "confirm" ? onYes : onNo;
         if (isAnswered && action) action();
       });
}

// Shows the menu at the end of a chapter. The layout has two buttons to restart the chapter: one for free,
// and one that costs a ticket.
void GameModalUI::ShowChapterEnd(bool isRestartFree, Action onRestart, Action onContinue,
                                 Action onStoryList) {
  PushMenu("ModalChapterEnd", {{"restartFree", isRestartFree ? onRestart : Action()},
                               {"restartTicket", isRestartFree ? Action() : onRestart},
                               {"continue", std::move(onContinue)},
                               {"dramaList", std::move(onStoryList)}});
}

void GameModalUI::ShowGameEnd(bool isRestartFree, Action onRestartChapter, Action onRestartEpisode,
                              Action onSelectSeason, Action onStoryList) {
  PushMenu("ModalGameEnd", {{"restartFree", isRestartFree ? onRestartChapter : Action()},
                            {"restartChapter", isRestartFree ? Action() : onRestartChapter},
                            {"restartEpisode", std::move(onRestartEpisode)},
                            {"selectSeason", std::move(onSelectSeason)},
                            {"dramaList", std::move(onStoryList)}});
}

// Shows a menu that stays open after a tap on a button. Buttons with an empty action are hidden.
void GameModalUI::PushMenu(const std::string& viewName, std::map<std::string, Action> actionsByButton) {
  Dialog dialog{.view = viewName, .closesOnAnswer = false};
  for (const auto& [button, action] : actionsByButton) {
    auto& buttons = action ? dialog.buttons : dialog.hiddenButtons;
    buttons.push_back(button);
  }
  Push(std::move(dialog), [actionsByButton = std::move(actionsByButton)](const std::string& button) {
    const bool isAnswered = !button.empty();
    if (isAnswered) actionsByButton.at(button)();
  });
}

}  // namespace Plotvane
