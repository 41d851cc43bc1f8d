#pragma once

#include <vector>

#include "platform/ui/Button.h"

namespace Plotvane::Ui {

/// Shows the chosen one of several options in its first text, and opens the list of all of them at a tap. The
/// list takes its look from the button.
class DropDown : public Button {
 public:
  /// The selected index stays, even if there is no such option.
  void SetOptions(std::vector<std::string> newOptions);
  const std::vector<std::string>& Options() const { return options; }
  void Select(int index);
  int Selected() const { return selected; }

  std::function<void(int)> onChange;

  bool ReadAttribute(const Attribute& attribute) override;

  DropDown() = default;

 protected:
  DropDown(const DropDown& other);
  std::shared_ptr<Element> NewCopy() const override { return std::shared_ptr<Element>(new DropDown(*this)); }
  void OnTap() override;

 private:
  void ShowSelected();
  void Choose(int index);
  std::shared_ptr<Element> MakeList();

  std::vector<std::string> options;
  int selected = 0;
  Color accent{1, 1, 1, 1};
};

}  // namespace Plotvane::Ui
