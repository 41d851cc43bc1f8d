#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Plotvane::Compile {

// Parts of error messages. The names can be given as any range of strings.

/// Returns the text in double quotes.
std::string Quoted(std::string_view text);

/// Returns "A, B or C".
std::string JoinWithOr(const std::vector<std::string>& names);
template <class Names>
std::string JoinWithOr(const Names& names) {
  return JoinWithOr(std::vector<std::string>(names.begin(), names.end()));
}

/// Returns `; did you mean "lamp"?` if a known name is similar to the unknown one. Otherwise returns an empty
/// text.
std::string SuggestName(std::string_view unknownName, const std::vector<std::string>& knownNames);
template <class Names>
std::string SuggestName(std::string_view unknownName, const Names& knownNames) {
  return SuggestName(unknownName, std::vector<std::string>(knownNames.begin(), knownNames.end()));
}

}  // namespace Plotvane::Compile
