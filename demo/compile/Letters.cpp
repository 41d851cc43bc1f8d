#include "Letters.h"

#include <algorithm>

#include <hb.h>

#include "base/Utf.h"
#include "platform/files/Files.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {

std::string Composed(std::string_view text) {
  std::u32string composed;
  for (const char32_t letter : ToUtf32(text)) {
    hb_codepoint_t both = 0;
    if (!composed.empty() &&
        hb_unicode_compose(hb_unicode_funcs_get_default(), composed.back(), letter, &both)) {
      composed.back() = both;
    } else {
      composed += letter;
    }
  }
  return ToUtf8(composed);
}

std::string Plain(std::string_view text) {
  std::u32string plain = ToUtf32(text);
  std::ranges::replace_if(plain, IsBlank, U' ');
  std::erase_if(plain, [](char32_t letter) {
    return hb_unicode_general_category(hb_unicode_funcs_get_default(), letter) ==
           HB_UNICODE_GENERAL_CATEGORY_FORMAT;
  });
  return Composed(ToUtf8(plain));
}

bool IsBlank(char32_t letter) {
  return hb_unicode_general_category(hb_unicode_funcs_get_default(), letter) ==
         HB_UNICODE_GENERAL_CATEGORY_SPACE_SEPARATOR;
}

fs::path FileAt(const fs::path& folder, const std::string& name) {
  if (fs::exists(folder / name)) return folder / name;
  const auto files = Files::ListRecursively(folder).value_or(std::vector<fs::path>());
  const auto twin = std::ranges::find_if(files, [&](const fs::path& file) {
    return Plain(file.lexically_relative(folder).string()) == Plain(name);
  });
  return twin == files.end() ? folder / name : *twin;
}

std::string ReadText(const fs::path& folder, const std::string& name) {
  return std::string(AsText(Files::Read(FileAt(folder, name)).value_or(Bytes())));
}

}  // namespace Plotvane::Compile
