#include <algorithm>
#include <fstream>
#include <ranges>

#include <gmock/gmock.h>

#include "base/Assets.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {
namespace {

TEST(LocalizedText, WhatTheProgramSaysIsThereInEveryLanguage) {
  std::vector<std::string> keys;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(AssetPath("../src"))) {
    if (!entry.is_regular_file()) continue;
    std::ifstream file(entry.path());
    const std::string source(std::istreambuf_iterator<char>(file), {});
    constexpr std::string_view begin = "exts.Get(\"";
    for (std::size_t at = 0; (at = source.find(begin, at)) != std::string::npos;) {
      at += begin.size();
      keys.push_back(source.substr(at, source.find('"', at) - at));
    }
  }
  EXPECT_GT(keys.size(), 20u);
  const auto english = LocalizedText::BuiltInTexts("en");
  for (const std::string& key : keys) EXPECT_TRUE(english.contains(key)) << key;
  for (const char* language : {"ru", "ja"}) {
    const auto texts = LocalizedText::BuiltInTexts(language);
    EXPECT_NE(texts, english) << language;
    EXPECT_TRUE(std::ranges::equal(std::views::keys(texts), std::views::keys(english))) << language;
  }
  for (const char* other : {"", "eo", "../texts/ru"}) EXPECT_EQ(LocalizedText::BuiltInTexts(other), english);
}

}  // namespace
}  // namespace Plotvane
