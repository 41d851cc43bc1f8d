#include "platform/ui/Layout.h"

using namespace Plotvane;

/// Checks that every layout that can be read can also be arranged.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string error;
  const auto root = Ui::LayoutReader().ReadText(AsText({data, size}), "layout", error);
  if (!root) return 0;
  for (const float width : {0.0F, 720.0F}) {
    root->ContentWidth(width);
    root->ContentHeight(width);
    root->Arrange({0, 0, width, 1280});
  }
  return 0;
}
