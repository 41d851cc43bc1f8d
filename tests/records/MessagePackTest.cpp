#include <climits>

#include "RoundTrip.h"
#include "records/Login.h"
#include "records/MessagePack.h"
#include "records/Progress.h"
#include "records/Reports.h"

namespace Plotvane::Records {
namespace {

/// What a record of this kind makes of the bytes, or none when it refuses them.
template <class R>
std::optional<R> Read(std::string_view text) {
  std::string error;
  auto record = Decode<R>(ParseHex(text), error);
  EXPECT_NE(record.has_value(), !error.empty());
  return record;
}

TEST(MessagePack, NumbersHaveTheShortestForm) {
  const std::pair<std::int32_t, const char*> forms[] = {{0, "00"},
                                                        {127, "7F"},
                                                        {128, "CC80"},
                                                        {255, "CCFF"},
                                                        {256, "CD0100"},
                                                        {65535, "CDFFFF"},
                                                        {65536, "CE00010000"},
                                                        {70000, "CE00011170"},
                                                        {INT_MAX, "CE7FFFFFFF"},
                                                        {-1, "FF"},
                                                        {-32, "E0"},
                                                        {-33, "D0DF"},
                                                        {-128, "D080"},
                                                        {-129, "D1FF7F"},
                                                        {-32768, "D18000"},
                                                        {-32769, "D2FFFF7FFF"},
                                                        {INT_MIN, "D280000000"}};
  for (const auto& [value, text] : forms) CheckRoundTrip(text, value);
}

TEST(MessagePack, NumbersAreReadFromEveryFormOf32Bits) {
  const auto ticket = [](std::string form) {
    const auto wallet = Read<Wallet>("81 A6'ticket'" + form);
    return wallet ? std::optional(wallet->ticket) : std::nullopt;
  };
  EXPECT_EQ(ticket("CD0005"), 5);
  EXPECT_EQ(ticket("D200000005"), 5);
  EXPECT_EQ(ticket("CA4039999A"), 2);           // 2.9
  EXPECT_EQ(ticket("CBC007333333333333"), -2);  // -2.9
  for (const char* refused : {"CF0000000000000005", "D30000000000000005", "CE80000000", "CA7FC00000",
                              "CB41E0000000000000", "C0", "C3", "A15", "90", "C1"}) {
    EXPECT_EQ(ticket(refused), std::nullopt) << refused;
  }
}

TEST(MessagePack, TextsListsAndMapsGrowTheirHeaders) {
  for (const auto& [size, header] : {std::pair<std::size_t, const char*>{31, "BF"},
                                     {32, "D920"},
                                     {255, "D9FF"},
                                     {256, "DA0100"},
                                     {65536, "DB00010000"}}) {
    const std::string text(size, 'x');
    CheckRoundTrip(std::string(header) + "'" + text + "'", text);
  }
  std::string nils;
  for (int i = 0; i < 16; ++i) nils += "C0";
  CheckRoundTrip("DC0010" + nils, List<std::string>{std::vector<Text>(16)});
  Dict<Text> map = Pairs<Text>{};
  std::string entries;
  for (char c = 'a'; c < 'a' + 16; ++c) {
    map->emplace_back(std::string(1, c), std::nullopt);
    entries += std::string("A1'") + c + "'C0";
  }
  CheckRoundTrip("DE0010" + entries, map);
}

TEST(Records, ReadWhatOtherServersWrite) {
  const std::string unknown = "A3'new' 82 01 92 C70301010203 CB0000000000000000 A1'x' D90141 ";
  EXPECT_EQ(Read<Wallet>("DF00000003 A4'ruby' 07 " + unknown + "D904'ruby' 08"), (Wallet{.ruby = 8}));
  EXPECT_EQ(Read<Wallet>("90"), Wallet{});
  EXPECT_EQ(Read<Wallet>("82 C0 91 05 A4'Ruby' 05"), Wallet{});
  // Surplus elements go, missing ones are absent although a new batch has its commands.
  EXPECT_EQ(Read<ExchangeRequest>("93 C0 81 A2'id' A1'9' 91 07"), (ExchangeRequest{.exchangeCommand = {}}));
  EXPECT_EQ(Read<ExchangeRequest>("90"), (ExchangeRequest{.exchangeCommand = {}, .userStatusCommand = {}}));
  // Most commands keep their code; those of the save batch take what comes.
  EXPECT_EQ(Read<ProgressListCommand>("81 A2'id' A1'9'"), ProgressListCommand{});
  EXPECT_EQ(Read<NicknameCommand>("81 A2'id' A1'9'"), (NicknameCommand{.id = "9"}));
  EXPECT_EQ(Read<NicknameCommand>("80"), (NicknameCommand{.id = {}}));
  EXPECT_EQ(Read<DramaNickname>("81 A8'nickname' A3 61 FF 62"), (DramaNickname{.nickname = "a\uFFFDb"}));
}

TEST(Records, RefuseWhatIsDamaged) {
  const std::string deep = "81 A3'new' ";
  std::string arrays;
  for (int i = 0; i < 200000; ++i) arrays += "91";
  const std::string refused[] = {
      "",                         // nothing at all
      "82 A4'ruby' 05",           // ends early
      "91 05",                    // an array in place of a map
      "81 05 05",                 // a key that is no text
      "81 A4'ruby' A1'5'",        // a text in place of a number
      "81 A3'new' C1",            // the unused byte
      "81 A3'new' DDFFFFFFFF",    // more elements than there are bytes
      "81 A3'new' C6FFFFFFFF00",  // more bytes than there are
      deep + arrays,              // nested without end
  };
  for (const std::string& text : refused) EXPECT_EQ(Read<Wallet>(text), std::nullopt) << text.substr(0, 40);
  EXPECT_FALSE(Read<ShopProductsResponse>("81 A6'060001' DDFFFFFFFF C0C0"));
  EXPECT_FALSE(Read<ShopProductsResponse>("81 A6'060001' 80"));
  // A hundred thousand absent products would take 20 MB.
  std::string absent;
  for (int i = 0; i < 100000; ++i) absent += "C0";
  EXPECT_FALSE(Read<ShopProductsResponse>("81 A6'060001' DD000186A0" + absent));
  EXPECT_FALSE(Read<ProgressListCommand>("81 A2'id' 05"));
  EXPECT_FALSE(Read<GenericCommandRequest>("91 82 A1'a' C0 A1'a' C0"));
  EXPECT_FALSE(Read<GenericCommandRequest>("91 81 C0 C0"));
}

TEST(MessagePack, OnlyWhatAStackCanHoldIsShownAsText) {
  const auto nested = [](std::size_t depth) { return MessagePack::ToJson(Bytes(depth, 0x91)); };
  EXPECT_EQ(nested(800000), "");
  EXPECT_EQ(MessagePack::ToJson(ParseHex("82 A1'a' 92 C0 91 07 A1'b' 90")), R"({"a":[null,[7]],"b":[]})");
  Bytes deep(90, 0x91);
  deep.push_back(1);
  EXPECT_EQ(MessagePack::ToJson(deep), std::string(90, '[') + "1" + std::string(90, ']'));
}

}  // namespace
}  // namespace Plotvane::Records
