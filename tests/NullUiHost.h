#pragma once

#include "modules/Content.h"

namespace Plotvane {

/// UI that shows nothing and never responds. Tests override only what they need.
struct NullUiHost : Content::IUiHost {
  void SetTextBoxVisible(bool) override {}
  void SetText(const std::string& /*speaker*/, const std::string& /*text*/) override {}
  void SetBackgroundAlpha(float) override {}
  void CompleteTyping() override {}
  bool IsTypingDone() override { return true; }
  void SetAutoIcon(bool) override {}
  void SetReadyIcon(bool) override {}
  void ClearQuestions() override {}
  void AddQuestion(const std::string& /*text*/, const std::string& /*purchaseID*/, Action) override {}
  void CloseDialogs() override {}
  void ShowMessage(const std::string& /*title*/, const std::string& /*text*/, Action) override {}
  void ShowYesNoModal(const std::string& /*title*/, const std::string& /*text*/, Action /*onYes*/,
                      Action /*onNo*/) override {}
};

}  // namespace Plotvane
