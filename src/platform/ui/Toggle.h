#pragma once

#include "platform/ui/Button.h"

namespace Plotvane::Ui {

/// Is on or off. Without children it looks like a switch. With children it is whatever they make of it, a tab
/// or a star: of those named "on" and "off" one is shown.
class Toggle : public Button {
 public:
  bool IsOn() const { return on; }
  /// Tells `onChange` when the value changes. Within a group the others go off first, so that the newly
  /// chosen one is heard last.
  void SetOn(bool value);

  std::function<void(bool)> onChange;
  /// Toggles with the same parent and the same group: exactly one is on once one was chosen.
  std::string group;

  float ContentWidth(float room) const override;
  float ContentHeight(float width) const override;
  void Step(float seconds) override;
  bool ReadAttribute(const Attribute& attribute) override;
  void OnRead() override { ShowState(); }
  bool IsChosen() const override { return on && !group.empty(); }

  Toggle() = default;

 protected:
  Toggle(const Toggle& other);
  std::shared_ptr<Element> NewCopy() const override { return std::shared_ptr<Element>(new Toggle(*this)); }
  void OnTap() override;
  void PaintSurface(ElementPainter& painter) const override;

 private:
  void ShowState();

  bool on = false;
  float turned = 0;  ///< 0 off, 1 on
  Color onFill{1, 1, 1, 1};
};

}  // namespace Plotvane::Ui
