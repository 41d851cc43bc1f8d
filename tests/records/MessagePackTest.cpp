#include <climits>

#include "RoundTrip.h"
#include "records/Login.h"
#include "records/MessagePack.h"
#include "records/Progress.h"
#include "records/Reports.h"

namespace Plotvane::Records {
namespace {

/// Decodes a record. Returns no value if the bytes are rejected.
template <class R>
std::optional<R> Read(std::string_view hex) {
  std::string error;
  auto record = Decode<R>(ParseHex(hex), error);
  EXPECT_NE(record.has_value(), !error.empty());
  return record;
}

TEST(MessagePack, WritesIntegersInShortestFormat) {
  const std::pair<std::int32_t, const char*> cases[] = {{0, "00"},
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
  for (const auto& [number, hex] : cases) CheckRoundTrip(hex, number);
}

TEST(MessagePack, ReadsIntegersFromAllFormatsUpTo32Bits) {
  const auto readNumber = [](const std::string& hex) {
    const auto wallet = Read<Wallet>("81 A6'ticket'" + hex);
    return wallet ? std::optional(wallet->ticket) : std::nullopt;
  };
  EXPECT_EQ(readNumber("CD0005"), 5);
  EXPECT_EQ(readNumber("D200000005"), 5);
  EXPECT_EQ(readNumber("CA4039999A"), 2);           // 2.9
  EXPECT_EQ(readNumber("CBC007333333333333"), -2);  // -2.9
  for (const char* rejected : {"CF0000000000000005", "D30000000000000005", "CE80000000", "CA7FC00000",
                               "CB41E0000000000000", "C0", "C3", "A15", "90", "C1"}) {
    EXPECT_EQ(readNumber(rejected), std::nullopt) << rejected;
  }
}

TEST(MessagePack, WritesLongStringsArraysAndMaps) {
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
  CheckRoundTrip("DC0010" + nils, List<std::string>{std::vector<OptionalText>(16)});
  Dict<OptionalText> map = Pairs<OptionalText>{};
  std::string entries;
  for (char c = 'a'; c < 'a' + 16; ++c) {
    map->emplace_back(std::string(1, c), std::nullopt);
    entries += std::string("A1'") + c + "'C0";
  }
  CheckRoundTrip("DE0010" + entries, map);
}

TEST(Records, AcceptUnknownAndMissingMembers) {
  const std::string unknown = "A3'new' 82 01 92 C70301010203 CB0000000000000000 A1'x' D90141 ";
  EXPECT_EQ(Read<Wallet>("DF00000003 A4'ruby' 07 " + unknown + "D904'ruby' 08"), (Wallet{.ruby = 8}));
  EXPECT_EQ(Read<Wallet>("90"), Wallet{});
  EXPECT_EQ(Read<Wallet>("82 C0 91 05 A4'Ruby' 05"), Wallet{});
  // Additional elements are ignored. Missing commands have no value, unlike those of a new request.
  EXPECT_EQ(Read<ExchangeRequest>("93 C0 81 A2'id' A1'9' 91 07"), (ExchangeRequest{.exchangeCommand = {}}));
  EXPECT_EQ(Read<ExchangeRequest>("90"), (ExchangeRequest{.exchangeCommand = {}, .userStatusCommand = {}}));
  // Most commands ignore the received code. Those that are sent with a save store it in a member.
  EXPECT_EQ(Read<ProgressListCommand>("81 A2'id' A1'9'"), ProgressListCommand{});
  EXPECT_EQ(Read<NicknameCommand>("81 A2'id' A1'9'"), (NicknameCommand{.id = "9"}));
  EXPECT_EQ(Read<NicknameCommand>("80"), (NicknameCommand{.id = {}}));
  EXPECT_EQ(Read<DramaNickname>("81 A8'nickname' A3 61 FF 62"), (DramaNickname{.nickname = "a\uFFFDb"}));
}

TEST(Records, RejectCorruptData) {
  std::string nestedArrays;
  for (int i = 0; i < 200000; ++i) nestedArrays += "91";
  const std::string rejected[] = {
      "",                            // no data
      "82 A4'ruby' 05",              // incomplete map
      "91 05",                       // array instead of a map
      "81 05 05",                    // number as a key
      "81 A4'ruby' A1'5'",           // text instead of a number
      "81 A3'new' C1",               // lead byte without a meaning
      "81 A3'new' DDFFFFFFFF",       // array with more elements than bytes
      "81 A3'new' C6FFFFFFFF00",     // binary data longer than the input
      "81 A3'new' " + nestedArrays,  // endless nesting
  };
  for (const std::string& hex : rejected) EXPECT_EQ(Read<Wallet>(hex), std::nullopt) << hex.substr(0, 40);
  EXPECT_FALSE(Read<ShopProductsResponse>("81 A6'060001' DDFFFFFFFF C0C0"));
  EXPECT_FALSE(Read<ShopProductsResponse>("81 A6'060001' 80"));
  // In memory, a list of 100,000 null products would need 20 MB.
  std::string nullProducts;
  for (int i = 0; i < 100000; ++i) nullProducts += "C0";
  EXPECT_FALSE(Read<ShopProductsResponse>("81 A6'060001' DD000186A0" + nullProducts));
  EXPECT_FALSE(Read<ProgressListCommand>("81 A2'id' 05"));
  EXPECT_FALSE(Read<GenericCommandRequest>("91 82 A1'a' C0 A1'a' C0"));
  EXPECT_FALSE(Read<GenericCommandRequest>("91 81 C0 C0"));
}

TEST(MessagePack, ToJsonRejectsDeeplyNestedData) {
  constexpr std::uint8_t ArrayWithOneElement = 0x91;
  EXPECT_EQ(MessagePack::ToJson(Bytes(800000, ArrayWithOneElement)), "");
  EXPECT_EQ(MessagePack::ToJson(ParseHex("82 A1'a' 92 C0 91 07 A1'b' 90")), R"({"a":[null,[7]],"b":[]})");
  Bytes nested90Times(90, ArrayWithOneElement);
  nested90Times.push_back(1);
  EXPECT_EQ(MessagePack::ToJson(nested90Times), std::string(90, '[') + "1" + std::string(90, ']'));
}

}  // namespace
}  // namespace Plotvane::Records
