#include <cstdlib>

#include "platform/text/DefaultFont.h"
#include "platform/text/TextLayout.h"
#include "ui/game/BacklogUI.h"

using namespace Plotvane;

/// Lays out texts for the backlog and with the largest font size that fits. The first byte is the available
/// width.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::shared_ptr<const Font> font = [] {
    std::string error;
    return LoadDefaultFont(error);
  }();
  if (size == 0) return 0;
  const int width = data[0];
  const std::string_view text = AsText({data + 1, size - 1});
  for (const std::string& line : BacklogUI::WrapLines(BacklogUI::StripStyleTags(text), width))
    if (line.empty()) std::abort();

  const float maxWidth = 1 + 3 * static_cast<float>(width);
  const MarkedText marked = ParseMarkup(text);
  const float fontSize = BestFitSize(*font, marked, {.maxWidth = maxWidth}, maxWidth, 90, 16, 40);
  const TextLayout layout =
      LayOutText(*font, marked, {.size = fontSize, .maxWidth = maxWidth, .balanced = true});
  for (std::size_t byte = 0; byte <= marked.plain.size(); byte += 7) CaretX(layout, byte);
  return 0;
}
