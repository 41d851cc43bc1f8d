/*
 * Tests whether two saves stand at the same place, where upper and lower case count as equal.
 */
#include "story/SaveData.h"

#include "base/Utf.h"

namespace Plotvane {
namespace {

bool EqualIgnoringCase(const std::optional<std::string>& a, const std::optional<std::string>& b) {
  if (a == b) return true;
  // No value matches only no value: it differs from "", while "Ch1" equals "ch1".
  return a && b && ToLower(*a) == ToLower(*b);
}

}  // namespace

bool SaveData::Compare(const SaveData& other) const {
  return EqualIgnoringCase(commandId, other.commandId) && EqualIgnoringCase(chapterId, other.chapterId) &&
         EqualIgnoringCase(episodeId, other.episodeId) && EqualIgnoringCase(nickName, other.nickName);
}

}  // namespace Plotvane
