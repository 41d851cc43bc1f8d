#include "base/Utf.h"

#include <algorithm>
#include <charconv>

#include <locale.h>
#include <wctype.h>

namespace Plotvane {
namespace {

constexpr char32_t Replacement = 0xFFFD;

/// Takes one code point off the front. An invalid sequence is one replacement, as long as its valid start.
char32_t Take(std::string_view& text) {
  const auto lead = static_cast<unsigned char>(text[0]);
  text.remove_prefix(1);
  if (lead < 0x80) return lead;
  int more = 0;
  char32_t value = 0;
  unsigned char low = 0x80, high = 0xBF;
  if (lead >= 0xC2 && lead <= 0xDF) {
    more = 1, value = lead & 0x1F;
  } else if (lead >= 0xE0 && lead <= 0xEF) {
    more = 2, value = lead & 0x0F;
    if (lead == 0xE0) low = 0xA0;
    if (lead == 0xED) high = 0x9F;
  } else if (lead >= 0xF0 && lead <= 0xF4) {
    more = 3, value = lead & 0x07;
    if (lead == 0xF0) low = 0x90;
    if (lead == 0xF4) high = 0x8F;
  } else {
    return Replacement;
  }
  for (; more > 0; --more) {
    if (text.empty()) return Replacement;
    const auto next = static_cast<unsigned char>(text[0]);
    if (next < low || next > high) return Replacement;
    low = 0x80, high = 0xBF;
    value = value << 6 | (next & 0x3F);
    text.remove_prefix(1);
  }
  return value;
}

void Put(std::string& out, char32_t c) {
  if (c > 0x10FFFF || (c >= 0xD800 && c < 0xE000)) c = Replacement;
  if (c < 0x80) {
    out += static_cast<char>(c);
  } else if (c < 0x800) {
    out += static_cast<char>(0xC0 | c >> 6);
    out += static_cast<char>(0x80 | (c & 0x3F));
  } else if (c < 0x10000) {
    out += static_cast<char>(0xE0 | c >> 12);
    out += static_cast<char>(0x80 | (c >> 6 & 0x3F));
    out += static_cast<char>(0x80 | (c & 0x3F));
  } else {
    out += static_cast<char>(0xF0 | c >> 18);
    out += static_cast<char>(0x80 | (c >> 12 & 0x3F));
    out += static_cast<char>(0x80 | (c >> 6 & 0x3F));
    out += static_cast<char>(0x80 | (c & 0x3F));
  }
}

}  // namespace

std::u16string ToUtf16(std::string_view utf8) {
  std::u16string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) {
    char32_t c = Take(utf8);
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

std::string ToUtf8(std::u16string_view utf16) {
  std::string out;
  out.reserve(utf16.size());
  for (std::size_t i = 0; i < utf16.size(); ++i) {
    char32_t c = utf16[i];
    const bool pair = c >= 0xD800 && c < 0xDC00 && i + 1 < utf16.size() && (utf16[i + 1] & 0xFC00) == 0xDC00;
    if (pair) c = 0x10000 + ((c - 0xD800) << 10) + (utf16[++i] - 0xDC00);
    Put(out, c);
  }
  return out;
}

std::u32string ToUtf32(std::string_view utf8) {
  std::u32string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) out += Take(utf8);
  return out;
}

std::string ToUtf8(std::u32string_view utf32) {
  std::string out;
  out.reserve(utf32.size());
  for (char32_t c : utf32) Put(out, c);
  return out;
}

std::string SanitizeUtf8(std::string_view utf8) {
  char seen = 0;
  for (const char c : utf8) seen |= c;
  if (!(seen & 0x80)) return std::string(utf8);

  std::string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) Put(out, Take(utf8));
  return out;
}

std::string ToLower(std::string_view utf8) {
  static const locale_t plain = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::string out;
  out.reserve(utf8.size());
  while (!utf8.empty()) Put(out, static_cast<char32_t>(towlower_l(static_cast<wint_t>(Take(utf8)), plain)));
  return out;
}

std::size_t Utf16Length(std::string_view utf8) {
  std::size_t units = 0;
  while (!utf8.empty()) units += Take(utf8) < 0x10000 ? 1 : 2;
  return units;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; };
  return std::ranges::equal(a, b, {}, lower, lower);
}

bool IsSpace(char32_t c) {
  constexpr std::u32string_view others = U" \u0085\u00A0\u1680\u2028\u2029\u202F\u205F\u3000";
  return (c >= 0x09 && c <= 0x0D) || (c >= 0x2000 && c <= 0x200A) || others.find(c) != others.npos;
}

std::string_view Trimmed(std::string_view text) {
  std::size_t begin = text.size(), end = begin;
  for (std::string_view rest = text; !rest.empty();) {
    const std::size_t at = text.size() - rest.size();
    if (IsSpace(Take(rest))) continue;
    begin = std::min(begin, at);
    end = text.size() - rest.size();
  }
  return text.substr(begin, end - begin);
}

std::optional<int> ToInt(std::string_view text) {
  text = Trimmed(text);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

}  // namespace Plotvane
