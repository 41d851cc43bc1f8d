#include "ui/game/GameModalUI.h"

#include "story/RichText.h"
#include "ui/game/NonBreakingText.h"

namespace Plotvane {
namespace {

constexpr int JapaneseCharsPerLine = 16;

}  // namespace

void GameModalUI::ShowMessage(const std::string& title, const std::string& text, Action onClose) {
  std::string message = text;
  if (JapaneseTextWrap::IsJapaneseText(text)) {
    message = NonBreakingText::Apply(JapaneseTextWrap::Wrap(RichText(text).GetPlainText(), JapaneseCharsPerLine));
  }
  ModalUI::ShowMessage(title, message, std::move(onClose));
}

void GameModalUI::ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action onNo) {
  if (!onNo) onNo = [] {};
  Push({.view = "ModalConfirm",
        .texts = {{"caption", title}, {"message", text}},
        .buttons = {{"confirm", std::move(onYes)}, {"cancel", onNo}},
        .hidden = {},
        .back = onNo});
}

void GameModalUI::ShowChapterEnd(bool isFree, Action onRestart, Action onContinue, Action onDramaList) {
  Push({.view = "ModalChapterEnd",
        .texts = {},
        .buttons = {{isFree ? "restartFree" : "restartTicket", std::move(onRestart)},
                    {"continue", std::move(onContinue)},
                    {"dramaList", std::move(onDramaList)}},
        .hidden = {isFree ? "restartTicket" : "restartFree"},
        .back = {},
        .closesItself = false});
}

void GameModalUI::ShowGameEnd(Action onRestartChapter, Action onRestartEpisode, Action onSelectSeason,
                              Action onDramaList) {
  Dialog dialog{.view = "ModalGameEnd",
                .texts = {},
                .buttons = {{"restartChapter", std::move(onRestartChapter)},
                            {"restartEpisode", std::move(onRestartEpisode)},
                            {"dramaList", std::move(onDramaList)}},
                .hidden = {},
                .back = {},
                .closesItself = false};
  if (onSelectSeason) {
    dialog.buttons.emplace_back("selectSeason", std::move(onSelectSeason));
  } else {
    dialog.hidden.push_back("selectSeason");
  }
  Push(std::move(dialog));
}

}  // namespace Plotvane
