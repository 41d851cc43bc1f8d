#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "story/SaveData.h"

namespace Plotvane::Compile {

/// The variables that a story or chapter can read, each with the values that the story assigns to it.
class KnownVariables {
 public:
  /// Returns the name in an assignment: "lamp" for "lamp=1" and "lamp++".
  static std::string_view GetName(std::string_view assignment);

  void AddAssignment(std::string_view assignment);
  void Merge(const KnownVariables& other);
  bool Contains(std::string_view name) const { return variables.contains(name); }
  std::vector<std::string> GetNames() const;
  /// Throws if the variable can never have this value, so that a comparison with it is a mistake.
  void CheckValue(const std::string& name, const std::string& value) const;

  /// Throws if the variable is set to a text anywhere.
  void CheckIsNumber(const std::string& name) const;

 private:
  struct Values {
    std::set<std::string> literals;
    /// Whether the variable is also set to the result of a calculation. Then it can have any value.
    bool isCalculated = false;
  };
  /// Players type in their nickname.
  std::map<std::string, Values, std::less<>> variables{{SaveData::NickNameVariable, {{}, true}}};
};

}  // namespace Plotvane::Compile
