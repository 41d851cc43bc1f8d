#include "base/Utf.h"

#include <algorithm>
#include <charconv>

#include <locale.h>
#include <wctype.h>

namespace Plotvane {
namespace {

constexpr char32_t ReplacementCharacter = 0xFFFD;

/// The parsed first byte of a multi-byte character.
struct LeadByte {
  /// The part of the code point that is stored in the lead byte.
  char32_t bits;
  int continuationBytes;
  /// The valid range of the second byte. Some lead bytes restrict it, so that surrogates, characters above
  /// U+10FFFF and overlong encodings are invalid.
  unsigned char minSecondByte = 0x80, maxSecondByte = 0xBF;
};

/// Parses the first byte of a UTF-8 character that has several bytes. It contains the highest bits of the
/// character, and the number of bytes that follow. Returns no value if no character starts with this byte.
std::optional<LeadByte> ParseLeadByte(unsigned char byte) {
  if (byte >= 0xC2 && byte <= 0xDF) return LeadByte{.bits = byte & 0x1Fu, .continuationBytes = 1};
  if (byte >= 0xE0 && byte <= 0xEF) {
    LeadByte lead{.bits = byte & 0x0Fu, .continuationBytes = 2};
    if (byte == 0xE0) lead.minSecondByte = 0xA0;
    if (byte == 0xED) lead.maxSecondByte = 0x9F;
    return lead;
  }
  if (byte >= 0xF0 && byte <= 0xF4) {
    LeadByte lead{.bits = byte & 0x07u, .continuationBytes = 3};
    if (byte == 0xF0) lead.minSecondByte = 0x90;
    if (byte == 0xF4) lead.maxSecondByte = 0x8F;
    return lead;
  }
  return std::nullopt;
}

/// Removes the first character from a UTF-8 text and returns it. If the character is invalid or truncated,
/// returns U+FFFD and removes only the bytes before the error, but at least one.
char32_t PopCharacter(std::string_view& utf8) {
  const auto firstByte = static_cast<unsigned char>(utf8[0]);
  utf8.remove_prefix(1);
  if (firstByte < 0x80) return firstByte;
  const std::optional<LeadByte> lead = ParseLeadByte(firstByte);
  if (!lead) return ReplacementCharacter;

  char32_t character = lead->bits;
  unsigned char min = lead->minSecondByte, max = lead->maxSecondByte;
  for (int i = 0; i < lead->continuationBytes; ++i) {
    if (utf8.empty()) return ReplacementCharacter;
    const auto byte = static_cast<unsigned char>(utf8[0]);
    if (byte < min || byte > max) return ReplacementCharacter;
    character = character << 6 | (byte & 0x3F);
    utf8.remove_prefix(1);
    min = 0x80, max = 0xBF;  // Only the second byte can have a smaller range.
  }
  return character;
}

/// Appends a character to a UTF-8 text, or U+FFFD if the character is invalid.
void AppendCharacter(std::string& utf8, char32_t c) {
  const bool isSurrogate = c >= 0xD800 && c < 0xE000;
  if (c > 0x10FFFF || isSurrogate) c = ReplacementCharacter;
  if (c < 0x80) {
    utf8 += static_cast<char>(c);
  } else if (c < 0x800) {
    utf8 += static_cast<char>(0xC0 | c >> 6);
    utf8 += static_cast<char>(0x80 | (c & 0x3F));
  } else if (c < 0x10000) {
    utf8 += static_cast<char>(0xE0 | c >> 12);
    utf8 += static_cast<char>(0x80 | (c >> 6 & 0x3F));
    utf8 += static_cast<char>(0x80 | (c & 0x3F));
  } else {
    utf8 += static_cast<char>(0xF0 | c >> 18);
    utf8 += static_cast<char>(0x80 | (c >> 12 & 0x3F));
    utf8 += static_cast<char>(0x80 | (c >> 6 & 0x3F));
    utf8 += static_cast<char>(0x80 | (c & 0x3F));
  }
}

bool IsAscii(std::string_view text) {
  char combinedBits = 0;
  for (const char c : text) combinedBits |= c;
  return (combinedBits & 0x80) == 0;
}

}  // namespace

// Converts UTF-8 to UTF-16. Characters above U+FFFF become surrogate pairs, which have two code units.
std::u16string ToUtf16(std::string_view utf8) {
  std::u16string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) {
    char32_t c = PopCharacter(utf8);
    if (c < 0x10000) {
      out += static_cast<char16_t>(c);
    } else {
      c -= 0x10000;
      out += static_cast<char16_t>(0xD800 + (c >> 10));
      out += static_cast<char16_t>(0xDC00 + (c & 0x3FF));
    }
  }
  return out;
}

// Converts UTF-16 to UTF-8. Each surrogate pair becomes one character.
std::string ToUtf8(std::u16string_view utf16) {
  std::string out;
  out.reserve(utf16.size());
  for (std::size_t i = 0; i < utf16.size(); ++i) {
    char32_t c = utf16[i];
    const bool isSurrogatePair =
        c >= 0xD800 && c < 0xDC00 && i + 1 < utf16.size() && (utf16[i + 1] & 0xFC00) == 0xDC00;
    if (isSurrogatePair) {
      ++i;
      c = 0x10000 + ((c - 0xD800) << 10) + (utf16[i] - 0xDC00);
    }
    AppendCharacter(out, c);
  }
  return out;
}

std::u32string ToUtf32(std::string_view utf8) {
  std::u32string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) out += PopCharacter(utf8);
  return out;
}

std::string ToUtf8(std::u32string_view utf32) {
  std::string out;
  out.reserve(utf32.size());
  for (char32_t c : utf32) AppendCharacter(out, c);
  return out;
}

std::string SanitizeUtf8(std::string_view utf8) {
  if (IsAscii(utf8)) return std::string(utf8);
  std::string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) AppendCharacter(out, PopCharacter(utf8));
  return out;
}

std::string ReplaceControlCharacters(std::string_view utf8) {
  std::string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) {
    const char32_t c = PopCharacter(utf8);
    const bool isControl = c < 0x20 || (c >= 0x7F && c < 0xA0);
    const bool isPrintable = !isControl || c == '\t' || c == '\n';
    AppendCharacter(out, isPrintable ? c : ReplacementCharacter);
  }
  return out;
}

std::string ToLower(std::string_view utf8) {
  static const locale_t neutralLocale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) {
    const auto c = static_cast<wint_t>(PopCharacter(utf8));
    AppendCharacter(out, static_cast<char32_t>(towlower_l(c, neutralLocale)));
  }
  return out;
}

std::size_t Utf16Length(std::string_view utf8) {
  std::size_t units = 0;
  while (!utf8.empty()) units += PopCharacter(utf8) < 0x10000 ? 1 : 2;
  return units;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; };
  return std::ranges::equal(a, b, {}, lower, lower);
}

bool IsSpace(char32_t c) {
  if (c > ' ' && c < 0x80) return false;  // most characters: skip the search below
  const bool isTabOrLineBreak = c >= 0x09 && c <= 0x0D;
  const bool isTypographicSpace = c >= 0x2000 && c <= 0x200A;
  constexpr std::u32string_view OtherSpaces = U" \u0085\u00A0\u1680\u2028\u2029\u202F\u205F\u3000";
  return isTabOrLineBreak || isTypographicSpace || OtherSpaces.find(c) != OtherSpaces.npos;
}

// Returns the text without leading and trailing white space.
std::string_view Trimmed(std::string_view text) {
  // The trimmed range. It is empty until the loop finds a character that isn't white space.
  std::size_t begin = text.size(), end = text.size();
  std::string_view remaining = text;
  while (!remaining.empty()) {
    const std::size_t position = text.size() - remaining.size();
    if (IsSpace(PopCharacter(remaining))) continue;
    begin = std::min(begin, position);
    end = text.size() - remaining.size();
  }
  return text.substr(begin, end - begin);
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
  std::size_t position = text.find(from);
  while (position != text.npos) {
    text.replace(position, from.size(), to);
    position = text.find(from, position + to.size());
  }
}

std::optional<int> ToInt(std::string_view text) {
  text = Trimmed(text);
  // `from_chars` accepts a minus sign, but no plus sign. "+-1" must remain invalid.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

}  // namespace Plotvane
