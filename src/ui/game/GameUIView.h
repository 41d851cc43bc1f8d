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

/// The story screen: text box, choices, backlog and dialogs, as one layer of the canvas.
class GameUIView {
 public:
  /// Null and a message when the layout can't be read or lacks something.
  static std::unique_ptr<GameUIView> Create(Ui::Canvas& canvas, LocalizedText& texts, std::string& error);
  ~GameUIView();

  Ui::Element& Root() { return *root; }

  GameTextUI& TextBox() { return *textBox; }
  QuestionUI& Questions() { return *questions; }
  GameModalUI& Modal() { return *modal; }
  BacklogUI& Backlog() { return *backlog; }
  ClickablesUI& Clickables() { return *clickables; }
  /// Blocks taps for a moment after it was activated. Used at the end of a quick-time game, as players go on
  /// tapping.
  Ui::Element& TapBlocker() { return *tapBlocker; }

  /// Draws the screen once, laid out for the size of the target, with its whole text.
  void RenderTo(const RenderTargetPtr& target);
  void SetVisible(bool visible) { root->SetActive(visible); }
  void SetJapaneseMode(bool on);
  /// Once per frame. True while a game runs, which stands in front of the buttons beside the text.
  bool ShowQuickTime(const QuickTimeGame& game);

  std::function<void()> onBacklogButton;

 private:
  GameUIView(Ui::Canvas& canvas, std::shared_ptr<Ui::Element> root, std::string& missing);
  void ShowTapEffect(Vec2 pixel);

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
