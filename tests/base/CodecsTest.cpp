#include <gtest/gtest.h>

#include "base/Codecs.h"
#include "base/Random.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

TEST(Codecs, KnownValues) {
  EXPECT_EQ(Crc32(AsBytes("123456789")), 0xCBF43926u);
  EXPECT_EQ(Md5Hex(AsBytes("abc")), "900150983cd24fb0d6963f7d28e17f72");
  for (auto [plain, coded] :
       {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}})
    EXPECT_EQ(ToBase64(AsBytes(plain)), coded);
}

TEST(Codecs, StreamsComeBackAndDamageIsNoticed) {
  Bytes data(300'000);
  for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(i * i >> 7);
  for (DeflateFormat form : {DeflateFormat::Zlib, DeflateFormat::Raw}) {
    Bytes packed = Deflate(data, form);
    EXPECT_EQ(Inflate(packed, form, data.size()), data);
    EXPECT_FALSE(Inflate(packed, form, data.size() - 1)) << "more than the limit";
    EXPECT_FALSE(Inflate(ByteView(packed).first(packed.size() - 1), form, data.size())) << "cut";
    EXPECT_EQ(Inflate(Deflate({}, form), form, 0), Bytes{});
  }
}

TEST(Utf, ConvertsBothWaysAndReplacesWhatIsInvalid) {
  const std::string text = "Aж日\U0001F600";
  EXPECT_EQ(ToUtf16(text), u"Aж日\U0001F600");
  EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
  EXPECT_EQ(ToUtf8(ToUtf32(text)), text);
  EXPECT_EQ(Utf16Length(text), 5u);
  EXPECT_EQ(ToLower("AÉЖ日.PNG"), "aéж日.png");
  EXPECT_EQ(ToUtf8(std::u16string(1, 0xD83D)), "\uFFFD");
  for (const char* bad : {"\xC0\x80", "\xED\xA0\x80", "\xF5", "\xE3\x81", "\x80"}) {
    const std::string valid = SanitizeUtf8(std::string("a") + bad + "b");
    EXPECT_EQ(valid.front(), 'a');
    EXPECT_EQ(valid.back(), 'b');
    EXPECT_NE(valid.find("\uFFFD"), std::string::npos);
  }
}

TEST(Utf, TextsAreTrimmedAndReadAsWholeNumbers) {
  EXPECT_EQ(Trimmed("\u3000\t a\u00A0日 \n"), "a\u00A0日");
  EXPECT_EQ(Trimmed(" \u2003 "), "");
  EXPECT_EQ(Trimmed("\x80 \x80"), "\x80 \x80");
  EXPECT_EQ(ToInt(" -12\n"), -12);
  EXPECT_EQ(ToInt("+7"), 7);
  for (const char* text : {"", " ", "+", "+-7", "7 8", "7.0", "0x7", "2147483648"})
    EXPECT_FALSE(ToInt(text)) << text;
}

TEST(Random, RepeatsWithItsSeedAndKeepsItsBounds) {
  Random a(7), b(7);
  for (int i = 0; i < 1000; ++i) {
    const float value = a.Between(3, -2);
    EXPECT_EQ(value, b.Between(3, -2));
    EXPECT_TRUE(value >= -2 && value <= 3);
    const int whole = a.NextInt(1, 3);
    EXPECT_EQ(whole, b.NextInt(1, 3));
    EXPECT_TRUE(whole == 1 || whole == 2);
  }
  EXPECT_EQ(a.NextInt(5, 5), 5);
}

}  // namespace
}  // namespace Plotvane
