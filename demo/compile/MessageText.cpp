#include "MessageText.h"

#include <algorithm>

#include "base/Utf.h"

namespace Plotvane::Compile {
namespace {

/// Returns how many typing mistakes turn one text into the other. A mistake is a missing, additional or wrong
/// character, or two swapped ones (Damerau-Levenshtein distance): 1 for "lamp" and "lmap".
std::size_t CountTypingMistakes(const std::u32string& a, const std::u32string& b) {
  // `distances[i][j]` is the result for the first `i` characters of `a` and the first `j` of `b`.
  std::vector distances(a.size() + 1, std::vector<std::size_t>(b.size() + 1));
  for (std::size_t i = 0; i <= a.size(); ++i) {
    for (std::size_t j = 0; j <= b.size(); ++j) {
      std::size_t& distance = distances[i][j];
      if (i == 0 || j == 0) {
        distance = i + j;
        continue;
      }
      const std::size_t replacement = a[i - 1] == b[j - 1] ? 0 : 1;
      distance =
          std::min({distances[i - 1][j] + 1, distances[i][j - 1] + 1, distances[i - 1][j - 1] + replacement});
      const bool isSwapped = i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1];
      if (isSwapped) distance = std::min(distance, distances[i - 2][j - 2] + 1);
    }
  }
  return distances[a.size()][b.size()];
}

}  // namespace

std::string Quoted(std::string_view text) {
  return '"' + std::string(text) + '"';
}

std::string JoinWithOr(const std::vector<std::string>& names) {
  std::string result;
  for (std::size_t i = 0; i < names.size(); ++i) {
    const bool isLast = i + 1 == names.size();
    if (i > 0) result += isLast ? " or " : ", ";
    result += names[i];
  }
  return result;
}

std::string SuggestName(std::string_view unknownName, const std::vector<std::string>& knownNames) {
  const std::u32string unknown = ToUtf32(unknownName);
  // With more mistakes it's probably a different name.
  constexpr std::size_t CharactersPerMistake = 5;
  const std::size_t maxMistakes =
      unknown.size() < 2 ? 0 : std::max<std::size_t>(1, unknown.size() / CharactersPerMistake);
  std::size_t fewestMistakes = maxMistakes + 1;
  std::string bestName;
  for (const std::string& name : knownNames) {
    const std::size_t mistakes = CountTypingMistakes(unknown, ToUtf32(name));
    if (mistakes >= fewestMistakes) continue;
    fewestMistakes = mistakes;
    bestName = name;
  }
  return bestName.empty() ? "" : "; did you mean " + Quoted(bestName) + "?";
}

}  // namespace Plotvane::Compile
