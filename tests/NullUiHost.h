#pragma once

#include "modules/Content.h"

namespace Plotvane {

/// UI that shows nothing and never responds. Tests override only what they need.
struct NullUiHost : Content::IUiHost {
  void SetTextBoxVisible(bool /*visible*/) override {}
  void SetText(const std::string& /*speaker*/, const std::string& /*text*/) override {}
  void SetBackgroundAlpha(float /*alpha*/) override {}
  void CompleteTyping() override {}
  bool IsTypingDone() override { return true; }
  void SetAutoIcon(bool /*isAutoModeOn*/) override {}
  void SetReadyIcon(bool /*isWaitingForPlayer*/) override {}
  void ClearQuestions() override {}
  void AddQuestion(const std::string& /*optionText*/, const std::string& /*purchaseID*/, Action) override {}
  void CloseDialogs() override {}
  void ShowMessage(const std::string& /*title*/, const std::string& /*text*/, Action) override {}
  void ShowYesNoModal(const std::string& /*title*/, const std::string& /*text*/, Action /*onYes*/,
                      Action /*onNo*/) override {}
};

}  // namespace Plotvane
