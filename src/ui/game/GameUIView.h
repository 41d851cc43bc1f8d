#pragma once

#include <memory>
#include <optional>
#include <string>

#include "platform/ui/Canvas.h"
#include "ui/common/LocalizedText.h"
#include "ui/game/BacklogUI.h"
#include "ui/game/ClickablesUI.h"
#include "ui/game/GameModalUI.h"
#include "ui/game/GameTextUI.h"
#include "ui/game/QuestionUI.h"
#include "ui/game/QuickTimeUI.h"

namespace Plotvane {

/// The story screen: text box, choices, backlog and dialogs in one layer of the canvas.
class GameUIView {
 public:
  /// Returns null and sets `error` if the layout can't be read or lacks an element.
  static std::unique_ptr<GameUIView> Create(Ui::Canvas& canvas, LocalizedText& texts, std::string& error);
  ~GameUIView();

  Ui::Element& Root() { return *root; }

  GameTextUI& TextBox() { return *textBox; }
  QuestionUI& Questions() { return *questions; }
  GameModalUI& Modal() { return *modal; }
  BacklogUI& Backlog() { return *backlog; }
  ClickablesUI& Clickables() { return *clickables; }
  /// Blocks taps for a moment after it has been activated. Used at the end of a quick-time event, when the
  /// player is still tapping.
  Ui::Element& TapBlocker() { return *tapBlocker; }

  /// Shows the whole current text, and then draws the screen to `target`, laid out for the target's size.
  void RenderTo(const RenderTargetPtr& target);
  void SetVisible(bool visible) { root->SetActive(visible); }
  /// Sets whether the story's texts and the options of its choices are laid out for Japanese.
  void SetJapaneseMode(bool isTextJapanese);
  /// Call this once per frame. While a quick-time event is running, shows it in place of the buttons above
  /// the text. Returns whether a quick-time event is running.
  bool ShowQuickTimeGameIfRunning(const QuickTimeGame& game);

  std::function<void()> onBacklogButton;

 private:
  GameUIView(Ui::Canvas& canvas, std::shared_ptr<Ui::Element> root, std::string& layoutErrors);
  void HandlePress(Vec2 pixel);
  void ShowTapEffect(Vec2 position);

  Ui::Canvas& canvas;
  std::shared_ptr<Ui::Element> root;
  std::optional<ClickablesUI> clickables;
  std::optional<GameTextUI> textBox;
  std::optional<QuestionUI> questions;
  std::optional<QuickTimeUI> quickTime;
  std::optional<BacklogUI> backlog;
  std::optional<GameModalUI> modal;
  Ui::Element* tapEffect = nullptr;
  Ui::Element* tapBlocker = nullptr;
};

}  // namespace Plotvane
