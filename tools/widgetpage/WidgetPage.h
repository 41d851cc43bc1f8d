#pragma once

#include <memory>
#include <string>

#include "platform/ui/Canvas.h"
#include "platform/ui/Layout.h"

namespace Plotvane::Ui {

/// One page with every widget, for those who work on their look.
class WidgetPage {
 public:
  /// Null and a message when the layout is broken.
  static std::unique_ptr<WidgetPage> Open(Canvas& canvas, const LayoutReader& layouts, std::string& error);

  /// Leaving was chosen in the dialog.
  bool WantsToLeave() const { return leaves; }

 private:
  explicit WidgetPage(Element& root) : root(root) {}
  std::string Bind(Canvas& canvas);

  Element& root;
  bool leaves = false;
};

}  // namespace Plotvane::Ui
