#include "app/StoryPackage.h"

#include <algorithm>

namespace Plotvane {

const StoryPackage::Episode* StoryPackage::FindEpisode(const std::string& episodeId) const {
  if (!data || !data->drama || data->drama->episodes.empty()) return nullptr;
  const auto& all = data->drama->episodes;
  const auto episode = std::ranges::find(all, episodeId, &Episode::id);
  return episode == all.end() ? &all.front() : &*episode;
}

std::optional<StoryPackage::Place> StoryPackage::FindChapter(
    const std::optional<std::string>& chapterId) const {
  return data && data->drama && chapterId ? data->drama->FindChapter(chapterId) : std::nullopt;
}

int StoryPackage::SeasonIdOf(const std::optional<std::string>& chapterId) const {
  const auto place = FindChapter(chapterId);
  return seasons && place && place->episode < seasons->size() ? (*seasons)[place->episode].episode_id : 0;
}

int StoryPackage::ChapterNumber(const std::optional<std::string>& chapterId) const {
  const auto place = FindChapter(chapterId);
  return place ? static_cast<int>(place->chapter) + 1 : 0;
}

const StoryPackage::Episode* StoryPackage::FindRecordedEpisode(const Records::ProgressRecord& record) const {
  const auto& all = data->drama->episodes;
  std::size_t place = static_cast<std::size_t>(record.story_id) - 1;
  // A season keeps its number when others come in before it.
  if (seasons) {
    const auto found = std::ranges::find(*seasons, record.episode_id, &Records::EpisodeInfo::episode_id);
    if (found != seasons->end()) place = static_cast<std::size_t>(found - seasons->begin());
  }
  return place < all.size() ? &all[place] : nullptr;
}

std::optional<StoryPackage::Place> StoryPackage::FindRecordedChapter(
    const Records::ProgressRecord& record) const {
  const Episode* const season = FindRecordedEpisode(record);
  const std::size_t chapter = static_cast<std::size_t>(record.chapter_id) - 1;
  if (!season || chapter >= season->chapters.size()) return {};
  return Place{static_cast<std::size_t>(season - data->drama->episodes.data()), chapter};
}

}  // namespace Plotvane
