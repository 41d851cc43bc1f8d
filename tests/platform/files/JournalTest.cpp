#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "platform/files/Files.h"
#include "platform/files/Journal.h"

namespace Plotvane {
namespace {

std::vector<std::string> Texts(Journal& journal) {
  std::vector<std::string> texts;
  for (const Bytes& record : journal.Read()) texts.emplace_back(record.begin(), record.end());
  return texts;
}

TEST(JournalTest, KeepsWholeRecordsWhereverItIsCutOff) {
  const TemporaryFolder folder;
  const auto file = folder.path / "sub" / "journal";
  Journal journal(file);
  EXPECT_TRUE(journal.Read().empty());
  for (const char* text : {"one", "", "three"}) journal.Add(AsBytes(text));
  EXPECT_TRUE(journal.Write());
  const Bytes whole = Files::Read(file).value();
  for (std::size_t length = 0; length < whole.size(); ++length) {
    ASSERT_FALSE(Files::Write(file, ByteView(whole).first(length)));
    Journal torn(file);
    const std::size_t intact = length < 11 ? 0 : length < 19 ? 1 : 2;
    ASSERT_EQ(torn.Read().size(), intact) << length;
    torn.Add(AsBytes("next"));
    EXPECT_TRUE(torn.Write());
    EXPECT_EQ(Texts(torn).back(), "next");
    EXPECT_EQ(Texts(torn).size(), intact + 1);
  }

  journal.Read();
  journal.Cut(1);
  journal.Add(AsBytes("2"));
  EXPECT_TRUE(journal.Write());
  EXPECT_EQ(Texts(journal).size(), 2u);
}

TEST(JournalTest, WhatTheDiskRefusedComesBeforeWhatFollows) {
  const TemporaryFolder folder;
  ASSERT_FALSE(Files::Write(folder.path / "sub", AsBytes("no folder")));
  Journal journal(folder.path / "sub" / "journal");
  for (const char* text : {"one", "two", "forgotten"}) {
    journal.Add(AsBytes(text));
    EXPECT_FALSE(journal.Write());
  }
  journal.Cut(2);
  std::filesystem::remove(folder.path / "sub");
  journal.Add(AsBytes("three"));
  EXPECT_TRUE(journal.Write());
  EXPECT_THAT(Texts(journal), testing::ElementsAre("one", "two", "three"));
}

}  // namespace
}  // namespace Plotvane
