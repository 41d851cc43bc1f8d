#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "records/Progress.h"
#include "records/Stories.h"
#include "story/AppData.h"

namespace Plotvane {

/// The story in the player's language, and the server's ids of its seasons and chapters.
struct StoryPackage {
  using Episode = Drama::DramaData::Episode;
  using Place = Drama::DramaData::ChapterPosition;

  /// The server's id of the story.
  int id = -1;
  /// In the order of the story's episodes. None if the server hasn't sent the list.
  std::optional<std::vector<Records::EpisodeInfo>> seasons;
  /// Null until the story is loaded.
  std::shared_ptr<Data::DramaData> data;

  /// Returns the first episode if the id is unknown, and null if no story is loaded.
  const Episode* FindEpisode(const std::string& episodeId) const;
  std::optional<Place> FindChapter(const std::optional<std::string>& chapterId) const;
  /// The server's id of the season that contains the chapter. 0 if unknown.
  int SeasonIdOf(const std::optional<std::string>& chapterId) const;
  /// Counted from 1. 0 if the story doesn't have the chapter.
  int ChapterNumber(const std::optional<std::string>& chapterId) const;

  // These two require a loaded story.

  /// Returns null if the story no longer has the record's episode.
  const Episode* FindRecordedEpisode(const Records::ProgressRecord& record) const;
  /// Finds the chapter at the position in the record. Its id may have changed since the record was written.
  std::optional<Place> FindRecordedChapter(const Records::ProgressRecord& record) const;
};

}  // namespace Plotvane
