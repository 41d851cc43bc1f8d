#include "app/StoryPackage.h"

#include <algorithm>

namespace Plotvane {

const StoryPackage::Episode* StoryPackage::FindEpisode(const std::string& episodeId) const {
  if (!data || !data->drama || data->drama->episodes.empty()) return nullptr;
  const std::vector<Episode>& episodes = data->drama->episodes;
  const auto episode = std::ranges::find(episodes, episodeId, &Episode::id);
  return episode == episodes.end() ? &episodes.front() : &*episode;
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
  const std::vector<Episode>& episodes = data->drama->episodes;
  // `story_id` was the episode's number in the story, counted from 1, when the record was written.
  std::size_t index = static_cast<std::size_t>(record.story_id) - 1;
  // The season's id is more reliable: it stays the same if other episodes are inserted before this one.
  if (seasons) {
    const auto season = std::ranges::find(*seasons, record.episode_id, &Records::EpisodeInfo::episode_id);
    if (season != seasons->end()) index = static_cast<std::size_t>(season - seasons->begin());
  }
  return index < episodes.size() ? &episodes[index] : nullptr;
}

std::optional<StoryPackage::Place> StoryPackage::FindRecordedChapter(
    const Records::ProgressRecord& record) const {
  const Episode* const episode = FindRecordedEpisode(record);
  const std::size_t chapterIndex = static_cast<std::size_t>(record.chapter_id) - 1;
  if (!episode || chapterIndex >= episode->chapters.size()) return {};
  const auto episodeIndex = static_cast<std::size_t>(episode - data->drama->episodes.data());
  return Place{episodeIndex, chapterIndex};
}

}  // namespace Plotvane
