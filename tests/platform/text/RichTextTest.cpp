#include <gtest/gtest.h>

#include "platform/text/JapaneseTextWrap.h"
#include "platform/text/RichText.h"

namespace Plotvane {
namespace {

TEST(RichText, HidesCharactersAfterVisiblePrefix) {
  struct Case {
    const char *text, *plain;
    int count;
    const char* prefix;
  };
  for (const Case& c : {
           Case{"<b>Hello</b> world", "Hello world", 3, "<b>Hel</b><color=#00000000>lo world</color>"},
           {"a < b", "a < b", 1, "a<color=#00000000> < b</color>"},
           {"1 < 2 <i>x</i>", "1 < 2 x", 6, "1 < 2 <color=#00000000>x</color>"},
           {"<i>x<i>y</i>z</i>", "xyz", 1, "<i>x</i><color=#00000000>yz</color>"},
           {"<color=#ff0000>ab</color>c", "abc", 1, "<color=#ff0000>a</color><color=#00000000>bc</color>"},
           {"<bb>ab</b>c", "abc", 1, "<bb>a</b><color=#00000000>bc</color>"},
           {"abc<b>", "abc", 3, "abc<b>"},
           {"abc", "abc", 0, ""},
           {"", "", 5, ""},
           // Half of a surrogate pair isn't shown.
           {"\U0001F600b", "\U0001F600b", 1, "<color=#00000000>\U0001F600b</color>"},
       }) {
    const RichText text(c.text);
    EXPECT_EQ(text.GetPlainText(), c.plain) << c.text;
    EXPECT_EQ(text.GetVisiblePrefix(c.count), c.prefix) << c.text;
  }
  EXPECT_EQ(RichText("a<b>жб</b>\U0001F600").visibleLength, 5);
}

TEST(RichText, TruncatesVeryLongText) {
  // With many open brackets, quadratic parsing would exceed the time limit of the test.
  for (const char* repeated : {"<", "<a", "<a>", "</a>", "<b</b", "< "}) {
    std::string text;
    while (text.size() < 1'000'000) text += repeated;
    EXPECT_LE(RichText(text + " >").visibleLength, 20'000) << repeated;
  }
}

TEST(JapaneseTextWrap, AvoidsPunctuationAtLineStart) {
  struct Case {
    const char* text;
    int width;
    const char* wrapped;
  };
  for (const Case& c : {
           Case{"あいうえお。かきく", 5, "あいうえ\nお。かきく"},
           {"。。。。。。", 4, "。。。。\n。。"},
           {"あ\r\nい...", 5, "あい…"},
           {"あ。い", 1, "あ\n。\nい"},
           {"あ\U00020BB7\U00020BB7い", 2, "あ\n\U00020BB7\n\U00020BB7\nい"},
       }) {
    EXPECT_EQ(JapaneseTextWrap::Wrap(c.text, c.width), c.wrapped);
  }
}

TEST(JapaneseTextWrap, DetectsJapaneseText) {
  EXPECT_TRUE(JapaneseTextWrap::IsJapaneseText("Hello こんにちは"));
  EXPECT_FALSE(JapaneseTextWrap::IsJapaneseText("Hello world こ"));
  EXPECT_FALSE(JapaneseTextWrap::IsJapaneseText(""));
}

TEST(JapaneseTextWrap, WrapsOnlyJapaneseText) {
  EXPECT_EQ(JapaneseTextWrap::WrapJapanese("<b>あい</b>うえお", 3), "あいう\nえお");
  EXPECT_EQ(JapaneseTextWrap::WrapJapanese("The last <b>tram</b>", 3), std::nullopt);
}

}  // namespace
}  // namespace Plotvane
