#pragma once

#include <functional>
#include <memory>
#include <typeindex>
#include <unordered_map>

#include "story/Command.h"

namespace Plotvane {

/// What to do with each kind of command.
template <class... Arguments>
class CommandTable {
 public:
  /// `act` gets the command as what it is, and the arguments of `Run`.
  template <class Kind, class Act>
  void On(Act act) {
    rows[typeid(Kind)] = [act = std::move(act)](const CommandPtr& command, Arguments... arguments) {
      const std::shared_ptr<Kind> known = std::static_pointer_cast<Kind>(command);
      act(known, arguments...);
    };
  }

  /// False for a command that the table does not know.
  bool Run(const CommandPtr& command, Arguments... arguments) const {
    if (!command) return false;
    const Command& known = *command;
    const auto row = rows.find(typeid(known));
    if (row == rows.end()) return false;
    row->second(command, arguments...);
    return true;
  }

 private:
  std::unordered_map<std::type_index, std::function<void(const CommandPtr&, Arguments...)>> rows;
};

}  // namespace Plotvane
