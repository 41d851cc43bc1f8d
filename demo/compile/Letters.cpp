#include "Letters.h"

#include <algorithm>

#include <hb.h>

#include "base/Utf.h"

namespace Plotvane::Compile {

std::string ComposeAccents(std::string_view text) {
  hb_unicode_funcs_t* const unicode = hb_unicode_funcs_get_default();
  std::u32string result;
  for (const char32_t character : ToUtf32(text)) {
    hb_codepoint_t composed = 0;
    if (!result.empty() && hb_unicode_compose(unicode, result.back(), character, &composed)) {
      result.back() = composed;
    } else {
      result += character;
    }
  }
  return ToUtf8(result);
}

std::string Plain(std::string_view text) {
  const auto isInvisible = [](char32_t character) {
    return hb_unicode_general_category(hb_unicode_funcs_get_default(), character) ==
           HB_UNICODE_GENERAL_CATEGORY_FORMAT;
  };
  std::u32string plain = ToUtf32(text);
  std::ranges::replace_if(plain, IsSpaceSeparator, U' ');
  std::erase_if(plain, isInvisible);
  return ComposeAccents(ToUtf8(plain));
}

bool IsSpaceSeparator(char32_t character) {
  return hb_unicode_general_category(hb_unicode_funcs_get_default(), character) ==
         HB_UNICODE_GENERAL_CATEGORY_SPACE_SEPARATOR;
}

}  // namespace Plotvane::Compile
