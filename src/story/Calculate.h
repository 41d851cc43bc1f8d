#pragma once

#include <string_view>

namespace Plotvane {

/// Evaluates an XPath 1.0 expression with numbers, `+ - * / %`, comparisons, parentheses and quoted strings,
/// and truncates the result to an integer. Unlike in XPath, `div` and `mod` are written `/` and `%`. Stories
/// depend on XPath's rules: true counts as 1, `/` doesn't round, and `%` has the sign of its left operand.
/// Returns 0 if the text isn't a valid expression.
int Calculate(std::string_view text);

}  // namespace Plotvane
