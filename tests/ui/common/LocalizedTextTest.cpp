#include <algorithm>
#include <fstream>
#include <ranges>

#include <gmock/gmock.h>

#include "base/Assets.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {
namespace {

/// Appends the keys of all calls such as `texts.Get("KEY")` in a source file.
void CollectTextKeys(const std::filesystem::path& sourceFile, std::vector<std::string>& keys) {
  std::ifstream file(sourceFile);
  const std::string source(std::istreambuf_iterator<char>(file), {});
  constexpr std::string_view CallStart = "texts.Get(\"";
  std::size_t call = source.find(CallStart);
  while (call != std::string::npos) {
    const std::size_t keyStart = call + CallStart.size();
    keys.push_back(source.substr(keyStart, source.find('"', keyStart) - keyStart));
    call = source.find(CallStart, keyStart);
  }
}

TEST(LocalizedText, BuiltInTextsContainAllUsedKeysInEveryLanguage) {
  std::vector<std::string> usedKeys;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(AssetPath("../src"))) {
    if (entry.is_regular_file()) CollectTextKeys(entry.path(), usedKeys);
  }
  EXPECT_GT(usedKeys.size(), 20u);

  const auto english = LocalizedText::BuiltInTexts("en");
  for (const std::string& key : usedKeys) EXPECT_TRUE(english.contains(key)) << key;
  for (const char* language : {"ru", "ja"}) {
    const auto texts = LocalizedText::BuiltInTexts(language);
    EXPECT_NE(texts, english) << language;
    EXPECT_TRUE(std::ranges::equal(std::views::keys(texts), std::views::keys(english))) << language;
  }
}

TEST(LocalizedText, BuiltInTextsFallBackToEnglish) {
  const auto english = LocalizedText::BuiltInTexts("en");
  for (const char* language : {"", "eo", "../texts/ru"})
    EXPECT_EQ(LocalizedText::BuiltInTexts(language), english) << language;
}

}  // namespace
}  // namespace Plotvane
