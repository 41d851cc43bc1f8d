// What the story calls the reader.

#include "app/AppController.h"

namespace Plotvane {

Task<> AppController::SetupNickname() {
  menu->onNameEntered = [this](const std::string& name) { EnterName(name); };
  if (!saves->GetSaveData()->nickName.value_or("").empty()) co_return;
  menu->nickname = drama->defaultPlayerName;
  EnterName((co_await menu->ShowNameInput(false)).value_or(""));
}

void AppController::EnterName(const std::string& name) {
  auto& nickName = saves->GetSaveData()->nickName;
  const std::string chosen = !name.empty()                    ? name
                             : !nickName.value_or("").empty() ? *nickName
                                                              : drama->defaultPlayerName;
  if (nickName == chosen) return;
  nickName = chosen;
  saves->Save();
  UpdatePlayerName(chosen);
}

void AppController::UpdatePlayerName(const std::string& name) {
  stage->player.engine.GetVariables()[SaveData::NickNameVariable] = name;
  menu->nickname = name;
}

}  // namespace Plotvane
