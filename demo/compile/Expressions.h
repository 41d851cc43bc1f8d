#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Plotvane::Compile {

/// The variables that an expression reads.
struct VariableUses {
  std::set<std::string> names;
  /// Variables that are compared with a literal by == or !=, and the literal.
  std::vector<std::pair<std::string, std::string>> comparisons;
  /// Whether the engine calculates the whole condition as a number. Variables with text then count as 0.
  bool needsNumbers = false;
};

// Both functions throw if the engine can't evaluate the expression. During play, an invalid condition would
// silently count as false or even as true.

/// Checks a condition such as `love>3 && item=="rope"`.
VariableUses ParseCondition(std::string_view text);
/// Checks an assignment such as `love=love+1`, `love++` or `item="rope"`.
VariableUses ParseAssignment(std::string_view text);

/// Returns a valid condition in the form that the engine evaluates correctly. As soon as a condition has
/// parentheses, the engine calculates all of it as a number, with + for || and * for &&. These bind more
/// tightly than comparisons, so each comparison needs parentheses of its own:
///
///     lamp==1 && (fish==1 || fish==2)    becomes    (lamp==1)&&(((fish==1)||(fish==2)>0)>0)>0
std::string ParenthesizeComparisons(const std::string& condition);

/// Returns the value of `12` or `"rope"`, without quotes. No value for anything that must be calculated.
std::optional<std::string> ParseLiteral(std::string_view text);

}  // namespace Plotvane::Compile
