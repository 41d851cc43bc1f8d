#include "app/StoryPackage.h"

#include <algorithm>

namespace Plotvane {

const StoryPackage::Episode* StoryPackage::FindEpisode(const std::string& episodeId) const {
  if (!IsLoaded()) return nullptr;
  const std::vector<Episode>& episodes = data->drama->episodes;
  const auto episode = std::ranges::find(episodes, episodeId, &Episode::id);
  return episode == episodes.end() ? nullptr : &*episode;
}

const StoryPackage::Episode* StoryPackage::FindEpisodeOrFirst(const std::string& episodeId) const {
  if (const Episode* const episode = FindEpisode(episodeId)) return episode;
  return IsLoaded() && !data->drama->episodes.empty() ? &data->drama->episodes.front() : nullptr;
}

std::optional<StoryPackage::ChapterPosition> StoryPackage::FindChapter(
    const std::optional<std::string>& chapterId) const {
  return IsLoaded() && chapterId ? data->drama->FindChapter(chapterId) : std::nullopt;
}

const StoryPackage::Chapter* StoryPackage::FindNextChapter(
    const std::optional<std::string>& chapterId) const {
  return IsLoaded() ? data->drama->FindNextChapter(chapterId) : nullptr;
}

bool StoryPackage::IsFirstChapter(const std::optional<std::string>& chapterId) const {
  const auto position = FindChapter(chapterId);
  return position && position->episode == 0 && position->chapter == 0;
}

int StoryPackage::ServerEpisodeIdForChapter(const std::optional<std::string>& chapterId) const {
  const auto position = FindChapter(chapterId);
  const bool isListed = position && serverEpisodes && position->episode < serverEpisodes->size();
  return isListed ? (*serverEpisodes)[position->episode].episode_id : 0;
}

int StoryPackage::EpisodeNumberForChapter(const std::optional<std::string>& chapterId) const {
  const auto position = FindChapter(chapterId);
  return position ? static_cast<int>(position->episode) + 1 : 0;
}

int StoryPackage::ChapterNumber(const std::optional<std::string>& chapterId) const {
  const auto position = FindChapter(chapterId);
  return position ? static_cast<int>(position->chapter) + 1 : 0;
}

const StoryPackage::Episode& StoryPackage::EpisodeAt(const ChapterPosition& position) const {
  return data->drama->episodes[position.episode];
}

const StoryPackage::Chapter& StoryPackage::ChapterAt(const ChapterPosition& position) const {
  return EpisodeAt(position).chapters[position.chapter];
}

// Returns the index of the episode to which a save from the server belongs. The index may be out of range for
// the current story.
std::size_t StoryPackage::FindEpisodeIndex(const Records::ProgressRecord& record) const {
  // Find the episode by its id if possible: unlike its number, the id stays the same if other episodes are
  // inserted before it.
  if (serverEpisodes) {
    const auto episode =
        std::ranges::find(*serverEpisodes, record.episode_id, &Records::EpisodeInfo::episode_id);
    if (episode != serverEpisodes->end()) return static_cast<std::size_t>(episode - serverEpisodes->begin());
  }
  // `story_id` was the episode's number when the record was written, counted from 1.
  return static_cast<std::size_t>(record.story_id) - 1;
}

std::optional<StoryPackage::ChapterPosition> StoryPackage::FindChapterByNumber(
    const Records::ProgressRecord& record) const {
  const auto last = FindFinalChapterOfEpisode(record);
  // `chapter_id` is the chapter's number, counted from 1.
  const std::size_t chapter = static_cast<std::size_t>(record.chapter_id) - 1;
  if (!last || chapter > last->chapter) return std::nullopt;
  return ChapterPosition{last->episode, chapter};
}

std::optional<StoryPackage::ChapterPosition> StoryPackage::FindFinalChapterOfEpisode(
    const Records::ProgressRecord& record) const {
  const std::vector<Episode>& episodes = data->drama->episodes;
  const std::size_t episode = FindEpisodeIndex(record);
  if (episode >= episodes.size() || episodes[episode].chapters.empty()) return std::nullopt;
  return ChapterPosition{episode, episodes[episode].chapters.size() - 1};
}

}  // namespace Plotvane
