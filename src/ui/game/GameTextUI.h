#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/text/RichText.h"
#include "platform/ui/Layout.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// The box in which the story is told: types a line out, and shows who speaks, whether the story goes on by
/// itself and whether a tap leads on.
class GameTextUI {
 public:
  GameTextUI(Ui::Element& root, std::string& missing);

  void SetSpeaker(const std::string& name);
  /// Begins to type the text out.
  void SetText(const std::string& text);
  /// True when something was still to come.
  bool CompleteTyping();
  bool IsTyping() const { return typing.has_value(); }

  void SetVisible(bool visible);
  bool IsVisible() const { return root.IsActive(); }
  /// Moves the box to the right of its position in the layout.
  void SetOffsetX(float x) { root.transform.offset.x = x; }
  /// Of the surfaces behind the texts, 0 to 1.
  void SetBackgroundAlpha(float alpha);
  void SetAutoIcon(bool on);
  void SetReadyIcon(bool visible);
  /// The buttons beside the text.
  void SetButtonsVisible(bool visible);
  /// Of the line in which they stand; 0 while the box is hidden.
  float HeaderHeight() const;

  /// Japanese texts are set in lines of equally many characters.
  void SetJapaneseMode(bool on);
  bool IsJapaneseMode() const { return textJp->IsActive(); }

  std::function<void(bool on)> onAutoButton;
  std::function<void()> onCloseButton;

 private:
  void Type(float seconds);
  void FitJapaneseFont();
  Ui::Text& Message() { return IsJapaneseMode() ? *textJp : *text; }

  Ui::Element& root;
  Ui::Element* speakerBox = nullptr;
  Ui::Element* textBg = nullptr;
  Ui::Element* speakerBg = nullptr;
  Ui::Text* speaker = nullptr;
  Ui::Text* text = nullptr;
  Ui::Text* textJp = nullptr;
  Ui::Element* autoOn = nullptr;
  Ui::Element* autoOff = nullptr;
  Ui::Element* readyIcon = nullptr;
  Ui::Element* tools = nullptr;

  std::optional<RichText> typing;
  float typingTime = 0;
  float readyTime = 0;
};

}  // namespace Plotvane
