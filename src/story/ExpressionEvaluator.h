#pragma once

#include <map>
#include <string>
#include <string_view>

namespace Plotvane {

/// Stores the story's variables and evaluates expressions that test or change them.
///
/// All values are strings: "1" is true, "" and "0" are false. An unset variable has the value "". A malformed
/// expression evaluates to "", 0 or false.
class ExpressionEvaluator {
 public:
  std::map<std::string, std::string> variables;

  /// Whether a condition is true, such as `love > 3 && name == "Ann"`. An empty condition is false.
  bool Compare(std::string_view condition) const;
  /// Runs an assignment, such as `love = love + 1`, `love++` or `name = "A" .. "nn"`. Returns false if the
  /// text isn't an assignment.
  bool Execute(std::string_view assignment);

 private:
  bool EvaluateCondition(std::string_view text) const;
  /// Evaluates `a == b`, `a != b`, or a condition without these operators.
  bool EvaluateComparison(std::string_view text) const;
  /// Evaluates a condition as one arithmetic expression, in which true is 1 and false is 0. The condition is
  /// met if the result is positive.
  bool EvaluatesToPositiveNumber(std::string_view condition) const;

  std::string EvaluateToString(std::string_view expression) const;
  std::string EvaluateOperand(std::string_view text) const;
  int EvaluateArithmetic(std::string_view text) const;

  void AddToVariable(std::string_view name, int change);
  std::string GetValue(std::string_view name) const;
  int GetInt(std::string_view name) const;
};

}  // namespace Plotvane
