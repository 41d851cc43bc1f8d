#include <gtest/gtest.h>

#include "platform/text/Markup.h"

namespace Plotvane {
namespace {

TEST(Markup, KeepsUnsupportedTagsInText) {
  const std::pair<const char*, const char*> plainTexts[] = {
      {"a <b>bold</b> <i>word</i>", "a bold word"},
      {"<size=40>big</size><color=#ff0000>red</color>", "bigred"},
      {"<color=\"teal\">x</color></b>", "x"},
      {"<u>under</u> 1 < 2 > 0 <", "<u>under</u> 1 < 2 > 0 <"},
      {"<size=huge>a<color=#12>b<color=nocolor>c<b >d", "<size=huge>a<color=#12>b<color=nocolor>c<b >d"},
      {"<<b>x</b>>", "<x>"},
  };
  for (const auto& [source, plain] : plainTexts) EXPECT_EQ(ParseMarkup(source).plain, plain) << source;
}

TEST(Markup, RestoresOuterStyleAfterClosingTag) {
  const auto marked = ParseMarkup("<color=#FF0000>r<color=#00FF0080><b>g</b></color>r</color>p");
  ASSERT_EQ(marked.plain, "rgrp");
  ASSERT_EQ(marked.spans.size(), 4U);
  EXPECT_EQ(marked.spans[0].color, (Color{1, 0, 0, 1}));
  EXPECT_TRUE(marked.spans[1].bold);
  EXPECT_NEAR(marked.spans[1].color->a, 0.5f, 0.01f);
  EXPECT_EQ(marked.spans[2].begin, 2U);
  EXPECT_EQ(marked.spans[2].color, (Color{1, 0, 0, 1}));
  EXPECT_EQ(marked.spans[3].color, std::nullopt);
}

}  // namespace
}  // namespace Plotvane
