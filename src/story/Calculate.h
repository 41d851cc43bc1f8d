#pragma once

#include <string_view>

namespace Plotvane {

/// The whole number that a text of numbers, `+ - * / %`, comparisons, brackets and quoted texts comes to, by
/// the rules of XPath 1.0, for which stories were written: true is 1, `/` gives fractions, `%` has the sign
/// of its left side. 0 when the text is no calculation.
int Calculate(std::string_view text);

}  // namespace Plotvane
