#include <cstdlib>

#include "platform/text/DefaultFont.h"
#include "platform/text/JapaneseTextWrap.h"
#include "platform/text/RichText.h"
#include "platform/text/TextLayout.h"
#include "resources/ResourceProvider.h"

using namespace Plotvane;

namespace {

void LayOut(const Font& font, const MarkedText& marked) {
  for (const float width : {0.0F, 100.0F}) {
    const TextLayout layout = LayOutText(font, marked, {.maxWidth = width});
    for (const TextLayout::Glyph& glyph : layout.glyphs)
      if (glyph.byteOffset >= marked.plain.size()) std::abort();
  }
}

}  // namespace

/// Lays out texts as a whole, and as they look while they are being typed.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::shared_ptr<const Font> font = [] {
    std::string error;
    return LoadDefaultFont(error);
  }();
  const std::string_view text = AsText({data, size});
  LayOut(*font, ParseMarkup(text));
  LayOut(*font, MakeUnstyledText(ResourceProvider::DecodeText({data, size})));

  const RichText rich(text);
  for (const int visibleCharacters : {1, rich.visibleLength / 2, rich.visibleLength})
    LayOut(*font, ParseMarkup(rich.GetVisiblePrefix(visibleCharacters)));
  JapaneseTextWrap::Wrap(rich.GetPlainText(), 1 + static_cast<int>(size % 18));
  JapaneseTextWrap::IsJapaneseText(text);
  return 0;
}
