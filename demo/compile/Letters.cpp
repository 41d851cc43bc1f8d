#include "Letters.h"

#include <algorithm>

#include <hb.h>

#include "base/Utf.h"
#include "platform/files/Files.h"

namespace fs = std::filesystem;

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

fs::path FindFile(const fs::path& folder, const std::string& name) {
  if (fs::exists(folder / name)) return folder / name;
  const auto files = Files::ListRecursively(folder).value_or(std::vector<fs::path>());
  const auto match = std::ranges::find_if(files, [&](const fs::path& file) {
    return Plain(file.lexically_relative(folder).string()) == Plain(name);
  });
  return match == files.end() ? folder / name : *match;
}

std::string ReadTextFile(const fs::path& folder, const std::string& name) {
  return std::string(AsText(Files::Read(FindFile(folder, name)).value_or(Bytes())));
}

}  // namespace Plotvane::Compile
