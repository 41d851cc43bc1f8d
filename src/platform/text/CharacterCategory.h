#pragma once

#include <hb.h>

namespace Plotvane {

inline hb_unicode_general_category_t UnicodeCategory(char16_t c) {
  return hb_unicode_general_category(hb_unicode_funcs_get_default(), c);
}

/// Whether the character is a letter or decimal digit in any script.
inline bool IsLetterOrDigit(char16_t c) {
  const auto category = UnicodeCategory(c);
  const bool isDigit = category == HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER;
  // HarfBuzz numbers the categories of letters consecutively, from lowercase to uppercase.
  const bool isLetter = category >= HB_UNICODE_GENERAL_CATEGORY_LOWERCASE_LETTER &&
                        category <= HB_UNICODE_GENERAL_CATEGORY_UPPERCASE_LETTER;
  return isDigit || isLetter;
}

}  // namespace Plotvane
