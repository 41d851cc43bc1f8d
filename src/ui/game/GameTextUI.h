#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/text/RichText.h"
#include "platform/ui/Layout.h"
#include "platform/ui/ScrollView.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// The text box of the story. Lets texts appear letter by letter ("typing"), and shows the speaker and the
/// icons for auto mode and "tap to continue".
class GameTextUI {
 public:
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  GameTextUI(Ui::Element& root, std::string& layoutErrors);

  /// An empty name hides the speaker's box.
  void SetSpeaker(const std::string& name);
  /// Sets a text, which then appears letter by letter.
  void SetText(const std::string& text);
  /// Shows the whole text at once. Returns false if it was already complete.
  bool CompleteTyping();
  bool IsTextFullyRevealed() const { return !typing.has_value(); }

  void SetVisible(bool visible);
  bool IsVisible() const { return root.IsActive(); }
  /// Shifts the box to the right, relative to its position in the layout.
  void SetOffsetX(float canvasUnits) { root.transform.offset.x = canvasUnits; }
  /// Sets the opacity of the backgrounds behind the text and the speaker, from 0 to 1.
  void SetBackgroundAlpha(float alpha);
  void SetAutoIcon(bool isAutoModeOn);
  /// Shows or hides the icon for "tap to continue".
  void SetReadyIcon(bool canTapToContinue);
  /// Shows or hides the buttons above the text.
  void SetButtonsVisible(bool visible);
  /// Height of the row of buttons above the text box. 0 while the text box is hidden.
  float ButtonRowHeight() const;

  /// Selects the text layout for Japanese, whose characters all have the same width. The font size is chosen
  /// so that a full line fills the width of the box.
  void SetJapaneseMode(bool isTextJapanese);
  bool IsJapaneseMode() const { return japaneseText->IsActive(); }

  /// Called when the player turns auto mode on or off.
  std::function<void(bool on)> onAutoModeChange;
  /// Called when the player taps the button that hides the text box.
  std::function<void()> onCloseButton;
  /// Called when the player taps a text that is too long for the box. Taps on other texts reach the story
  /// directly.
  std::function<void()> onScrollableTextTap;

 private:
  void Update(float seconds);
  void AnimateTapToContinueIcon(float seconds);
  void UpdateTyping(float seconds);
  std::string WrapForTextBox();
  void RewrapMessage();
  int JapaneseCharsPerLine(float lineWidth) const;
  void SetJapaneseCharWidth(float width);
  float JapaneseCharWidthToFontSizeRatio() const;
  Ui::Text& CurrentText() { return IsJapaneseMode() ? *japaneseText : *text; }

  Ui::Element& root;
  Ui::Element* speakerBox = nullptr;
  Ui::Element* textBg = nullptr;
  Ui::Element* speakerBg = nullptr;
  Ui::Text* speaker = nullptr;
  Ui::ScrollView* textView = nullptr;
  Ui::Text* text = nullptr;
  Ui::Text* japaneseText = nullptr;
  Ui::Element* autoOnButton = nullptr;
  Ui::Element* autoOffButton = nullptr;
  Ui::Element* readyIcon = nullptr;
  Ui::Element* buttons = nullptr;

  /// The text of the story, before it is wrapped.
  std::string message;
  /// Font size of Japanese texts in the layout file.
  float japaneseFontSizeInLayout = 0;
  /// The line width that was used to wrap the last Japanese text.
  float wrappedLineWidth = 0;
  /// The text that is appearing letter by letter. No value once all of it is visible.
  std::optional<RichText> typing;
  /// Seconds since the text started to appear letter by letter.
  float typingTime = 0;
  /// Seconds since the icon for "tap to continue" appeared.
  float readyIconTime = 0;
};

}  // namespace Plotvane
