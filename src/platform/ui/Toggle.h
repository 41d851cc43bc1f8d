#pragma once

#include "platform/ui/Button.h"

namespace Plotvane::Ui {

/// A button that is on or off. Without children it's drawn as a switch. With children, such as those of a tab
/// or a star, the child named "on" is shown while the toggle is on, and the child named "off" while it's off.
class Toggle : public Button {
 public:
  bool IsOn() const { return isOn; }
  /// Calls `onChange` if the value changes. Turning on a toggle of a group first turns off the others, which
  /// also calls their `onChange`.
  void SetOn(bool value);

  std::function<void(bool isOn)> onChange;
  /// Toggles with the same parent and the same group name work like radio buttons: turning one on turns the
  /// others off, and a tap can't turn the checked one off.
  std::string group;

  float ContentWidth(float availableWidth) const override;
  float ContentHeight(float width) const override;
  void Update(float seconds) override;
  bool ReadTypeSpecificAttribute(const Attribute& attribute) override;
  void OnLayoutLoaded() override { ShowChildForCurrentState(); }
  bool IsCheckedRadioButton() const override { return isOn && !group.empty(); }

  Toggle() = default;

 protected:
  Toggle(const Toggle& other);
  std::shared_ptr<Element> CloneWithoutChildren() const override {
    return std::shared_ptr<Element>(new Toggle(*this));
  }
  void OnTap() override;
  void PaintBackground(ElementPainter& painter) const override;

 private:
  void TurnOffOthersInGroup();
  void ShowChildForCurrentState();
  void PaintSwitch(ElementPainter& painter, Background trackStyle) const;

  bool isOn = false;
  float switchProgress = 0;  ///< progress of the animation from off (0) to on (1)
  Color fillWhenOn{1, 1, 1, 1};
};

}  // namespace Plotvane::Ui
