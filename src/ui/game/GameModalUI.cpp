#include "ui/game/GameModalUI.h"

#include "platform/text/JapaneseTextWrap.h"
#include "ui/game/NonBreakingText.h"

namespace Plotvane {
namespace {

constexpr int JapaneseCharsPerLine = 16;

}  // namespace

void GameModalUI::ShowMessage(const std::string& title, const std::string& text, Action onClose) {
  std::string message = text;
  if (JapaneseTextWrap::IsJapaneseText(text)) {
    message = NonBreakingText::WrapJapanese(text, JapaneseCharsPerLine);
  }
  ModalUI::ShowMessage(title, message, std::move(onClose));
}

void GameModalUI::ShowYesNoModal(const std::string& title, const std::string& text, Action onYes,
                                 Action onNo) {
  if (!onNo) onNo = [] {};
  Push({.view = "ModalConfirm",
        .texts = {{"caption", title}, {"message", text}},
        .buttons = {{"confirm", std::move(onYes)}, {"cancel", onNo}},
        .hidden = {},
        .back = onNo});
}

void GameModalUI::ShowChapterEnd(bool isFree, Action onRestart, Action onContinue, Action onDramaList) {
  PushMenu("ModalChapterEnd", {{"restartFree", isFree ? onRestart : Action()},
                               {"restartTicket", isFree ? Action() : onRestart},
                               {"continue", std::move(onContinue)},
                               {"dramaList", std::move(onDramaList)}});
}

void GameModalUI::ShowGameEnd(Action onRestartChapter, Action onRestartEpisode, Action onSelectSeason,
                              Action onDramaList) {
  PushMenu("ModalGameEnd", {{"restartChapter", std::move(onRestartChapter)},
                            {"restartEpisode", std::move(onRestartEpisode)},
                            {"selectSeason", std::move(onSelectSeason)},
                            {"dramaList", std::move(onDramaList)}});
}

void GameModalUI::PushMenu(const std::string& view, std::vector<std::pair<std::string, Action>> ways) {
  Dialog dialog{.view = view, .texts = {}, .buttons = {}, .hidden = {}, .back = {}, .closesItself = false};
  for (auto& way : ways) {
    if (way.second) {
      dialog.buttons.push_back(std::move(way));
    } else {
      dialog.hidden.push_back(std::move(way.first));
    }
  }
  Push(std::move(dialog));
}

}  // namespace Plotvane
