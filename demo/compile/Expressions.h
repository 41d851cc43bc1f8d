#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Plotvane::Compile {

/// What the reader's decisions are asked for.
struct Question {
  std::set<std::string> names;
  /// A name with the text or number that it should be, or shouldn't.
  std::vector<std::pair<std::string, std::string>> comparisons;
};

/// Of a condition such as `love>3 && item=="rope"`. What the player can't read it takes for false, or even
/// for true, and says nothing; here that is a mistake.
Question ReadCondition(std::string_view text);
/// Of what is remembered, as in `love=love+1`, `love++` or `item="rope"`.
Question ReadAssignment(std::string_view text);
/// `12` or `"rope"` without its quotes; nothing for what has to be worked out.
std::optional<std::string> PlainValue(std::string_view text);

}  // namespace Plotvane::Compile
