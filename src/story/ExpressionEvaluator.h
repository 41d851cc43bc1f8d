#pragma once

#include <map>
#include <string>
#include <string_view>

namespace Plotvane {

/// The story's variables and the small language that tests and changes them. Values are texts: true is "1",
/// false is "" or "0", an unset variable is "". Malformed texts never fail, they read as "", 0 or false.
class ExpressionEvaluator {
 public:
  std::map<std::string, std::string> variables;

  /// Whether a condition holds, such as `love > 3 && name == "Ann"`. An empty one does not.
  bool Compare(std::string_view condition) const;
  /// Runs an assignment, such as `love = love + 1`, `love++` or `name = "A" .. "nn"`. True when it set a
  /// variable.
  bool Execute(std::string_view assignment);

 private:
  bool CompareReadable(std::string_view text) const;
  std::string GetValue(std::string_view name) const;
  int GetInt(std::string_view name) const;
  std::string Eval(std::string_view text) const;
  std::string EvalOperand(std::string_view text) const;
  int EvalInt(std::string_view text) const;
  bool MathCompare(std::string_view text) const;
};

}  // namespace Plotvane
