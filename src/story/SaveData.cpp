#include "story/SaveData.h"

#include "base/Utf.h"

namespace Plotvane {
namespace {

bool EqualIgnoringCase(const std::optional<std::string>& a, const std::optional<std::string>& b) {
  if (a == b) return true;
  return a && b && ToLower(*a) == ToLower(*b);
}

}  // namespace

SaveData::Comparison SaveData::Compare(const SaveData& other) const {
  const bool isSame =
      EqualIgnoringCase(commandId, other.commandId) && EqualIgnoringCase(chapterId, other.chapterId) &&
      EqualIgnoringCase(episodeId, other.episodeId) && EqualIgnoringCase(nickName, other.nickName);
  return isSame ? Comparison::SameProgress : Comparison::DifferentProgress;
}

}  // namespace Plotvane
