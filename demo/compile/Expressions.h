#pragma once

#include <set>
#include <string>
#include <string_view>

namespace Plotvane::Compile {

/// The names in a condition such as `love>3 && item=="rope"`. What the player can't read it takes for false,
/// or even for true, and says nothing; here that is a mistake.
std::set<std::string> NamesInCondition(std::string_view text);
/// Those in what is remembered, as in `love=love+1`, `love++` or `item="rope"`.
std::set<std::string> NamesInAssignment(std::string_view text);

}  // namespace Plotvane::Compile
