/*
 * Compares codecs, Unicode helpers and the random generator with known results and probes their
 * limits with truncated, oversized, malformed or empty input. Inflating and parsing give no value
 * on failure, while the tests for invalid text expect replacement characters. The tests share no
 * state.
 */
#include <gtest/gtest.h>

#include "base/Codecs.h"
#include "base/Random.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

TEST(Codecs, MatchReferenceValues) {
  EXPECT_EQ(Crc32(AsBytes("123456789")), 0xCBF43926u);
  EXPECT_EQ(Md5Hex(AsBytes("abc")), "900150983cd24fb0d6963f7d28e17f72");
  for (auto [text, encoded] :
       {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}})
    EXPECT_EQ(ToBase64(AsBytes(text)), encoded);
}

TEST(Codecs, InflateRestoresDataAndRejectsTruncatedOrOversizedData) {
  Bytes data(300'000);
  for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(i * i >> 7);
  for (DeflateFormat format : {DeflateFormat::Zlib, DeflateFormat::Raw}) {
    const Bytes compressed = Deflate(data, format);
    EXPECT_EQ(Inflate(compressed, format, data.size()), data);
    // The limit is inclusive: 300,000 bytes pass with a limit of 300,000 and fail with 299,999,
    // without a shortened result.
    EXPECT_FALSE(Inflate(compressed, format, data.size() - 1)) << "the data exceeds the limit by one byte";
    const ByteView withoutLastByte = ByteView(compressed).first(compressed.size() - 1);
    EXPECT_FALSE(Inflate(withoutLastByte, format, data.size())) << "the last byte is missing";
    // Empty data must give an empty value, which differs from the missing value of a failure.
    EXPECT_EQ(Inflate(Deflate({}, format), format, 0), Bytes{});
  }
}

TEST(Utf, ConvertsBetweenEncodings) {
  const std::string text = "Aж日\U0001F600";
  EXPECT_EQ(ToUtf16(text), u"Aж日\U0001F600");
  EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
  EXPECT_EQ(ToUtf8(ToUtf32(text)), text);
  // The first three characters take one unit each and the emoji takes a surrogate pair: 3 + 2 = 5.
  EXPECT_EQ(Utf16Length(text), 5u);
  EXPECT_EQ(ToLower("AÉЖ日.PNG"), "aéж日.png");
}

TEST(Utf, ReplacesInvalidCharacters) {
  const std::u16string halfOfSurrogatePair(1, 0xD83D);
  EXPECT_EQ(ToUtf8(halfOfSurrogatePair), "\uFFFD");
  // In order: an overlong encoding of zero, an encoded surrogate, a byte that never occurs in
  // UTF-8, a sequence without its third byte, and a lone continuation byte. The decoder may not
  // swallow the "b" that follows the cut sequence.
  for (const char* invalid : {"\xC0\x80", "\xED\xA0\x80", "\xF5", "\xE3\x81", "\x80"}) {
    const std::string valid = SanitizeUtf8(std::string("a") + invalid + "b");
    EXPECT_EQ(valid.front(), 'a');
    EXPECT_EQ(valid.back(), 'b');
    EXPECT_NE(valid.find("\uFFFD"), std::string::npos);
  }
}

TEST(Utf, ReplacesControlCharactersButKeepsTabsAndLineFeeds) {
  const std::string printable = "a\tb\nAж日\u00A0\U0001F600~";
  EXPECT_EQ(ReplaceControlCharacters(printable), printable);
  for (const std::string& control :
       {std::string("\x1B"), std::string(1, '\0'), std::string("\r"), std::string("\x7F"),
        std::string("\u0080"), std::string("\u009B"), std::string("\x9B")})
    EXPECT_EQ(ReplaceControlCharacters("a" + control + "b"), "a\uFFFDb") << testing::PrintToString(control);
}

TEST(Utf, TrimmedRemovesUnicodeWhitespace) {
  EXPECT_EQ(Trimmed("\u3000\t a\u00A0日 \n"), "a\u00A0日");
  EXPECT_EQ(Trimmed(" \u2003 "), "");
  // Invalid bytes aren't whitespace, and trimming doesn't replace them.
  EXPECT_EQ(Trimmed("\x80 \x80"), "\x80 \x80");
}

TEST(Utf, ReplaceAllDoesNotSearchInsertedText) {
  std::string text = "{0}, {0}!";
  // The inserted text contains the search text, so a search that resumed inside it would never
  // end.
  ReplaceAll(text, "{0}", "<{0}>");
  EXPECT_EQ(text, "<{0}>, <{0}>!");
}

TEST(Utf, ToIntAcceptsOnlyDecimalIntegers) {
  EXPECT_EQ(ToInt(" -12\n"), -12);
  EXPECT_EQ(ToInt("+7"), 7);
  for (const char* text : {"", " ", "+", "+-7", "7 8", "7.0", "0x7", "2147483648"})
    EXPECT_FALSE(ToInt(text)) << text;
}

TEST(Random, RepeatsSequenceForSameSeedAndStaysInRange) {
  Random random(7), sameSeed(7);
  for (int i = 0; i < 1000; ++i) {
    // The bounds may be given in reverse order.
    const float number = random.Between(3, -2);
    EXPECT_EQ(number, sameSeed.Between(3, -2));
    EXPECT_TRUE(number >= -2 && number <= 3);
    // The upper bound is excluded, so 1 and 2 are the only results. The empty range 5 to 5 below
    // gives its lower bound.
    const int integer = random.NextInt(1, 3);
    EXPECT_EQ(integer, sameSeed.NextInt(1, 3));
    EXPECT_TRUE(integer == 1 || integer == 2);
  }
  EXPECT_EQ(random.NextInt(5, 5), 5);
}

}  // namespace
}  // namespace Plotvane
