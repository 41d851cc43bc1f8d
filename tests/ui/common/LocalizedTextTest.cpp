#include <fstream>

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
  for (const char* language : {"en", "ru", "ja"}) {
    const auto texts = LocalizedText::ReadTable(AssetPath("texts/" + std::string(language) + ".txt"));
    for (const std::string& key : keys) EXPECT_TRUE(texts.contains(key)) << language << ": " << key;
  }
}

}  // namespace
}  // namespace Plotvane
