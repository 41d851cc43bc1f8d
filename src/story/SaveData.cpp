#include "story/SaveData.h"

#include "base/Utf.h"

namespace Plotvane {
namespace {

bool EqualTexts(const std::optional<std::string>& a, const std::optional<std::string>& b) {
  if (a == b) return true;
  return a && b && ToLower(*a) == ToLower(*b);
}

}  // namespace

bool SaveData::Compare(const SaveData& other) const {
  return EqualTexts(commandId, other.commandId) && EqualTexts(chapterId, other.chapterId) &&
         EqualTexts(episodeId, other.episodeId) && EqualTexts(nickName, other.nickName);
}

}  // namespace Plotvane
