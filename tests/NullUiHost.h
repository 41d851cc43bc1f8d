#pragma once

#include "modules/Content.h"

namespace Plotvane {

/// UI that shows nothing and never responds. Tests override only what they need.
struct NullUiHost : Content::IUiHost {
  void SetTextBoxVisible(bool) override {}
  void SetText(const std::string&, const std::string&) override {}
  void SetBackgroundAlpha(float) override {}
  void CompleteTyping() override {}
  bool IsTypingDone() override { return true; }
  void SetAutoIcon(bool) override {}
  void SetReadyIcon(bool) override {}
  void ClearQuestions() override {}
  void AddQuestion(const std::string&, const std::string&, Action) override {}
  void CloseDialogs() override {}
  void ShowMessage(const std::string&, const std::string&, Action) override {}
  void ShowYesNoModal(const std::string&, const std::string&, Action, Action) override {}
};

}  // namespace Plotvane
