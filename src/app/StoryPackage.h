#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "records/Progress.h"
#include "records/Stories.h"
#include "story/AppData.h"

namespace Plotvane {

/// The story in the player's language, with the ids and numbers that the server uses for its episodes and
/// chapters.
struct StoryPackage {
  using Episode = Drama::DramaData::Episode;
  using Chapter = Drama::DramaData::Chapter;
  using ChapterPosition = Drama::DramaData::ChapterPosition;

  /// The story's id on the server.
  int id = -1;
  /// The server's episodes, in the story's order. No value if the server hasn't sent the list.
  std::optional<std::vector<Records::EpisodeInfo>> serverEpisodes;
  /// Null until the story is loaded.
  std::shared_ptr<Data::DramaData> data;

  bool IsLoaded() const { return data && data->drama; }
  /// Returns null if the id is unknown, or if no story is loaded.
  const Episode* FindEpisode(const std::string& episodeId) const;
  /// Returns the first episode if the id is unknown. Returns null if no story is loaded.
  const Episode* FindEpisodeOrFirst(const std::string& episodeId) const;
  /// Returns nothing if the id is missing or unknown, or if no story is loaded.
  std::optional<ChapterPosition> FindChapter(const std::optional<std::string>& chapterId) const;
  /// Returns the chapter that follows in the same episode. Returns null after the last one.
  const Chapter* FindNextChapter(const std::optional<std::string>& chapterId) const;
  /// Whether this is the first chapter of the first episode.
  bool IsFirstChapter(const std::optional<std::string>& chapterId) const;

  /// The id of the chapter's episode on the server. 0 if unknown.
  int ServerEpisodeIdForChapter(const std::optional<std::string>& chapterId) const;
  /// The 1-based number of the chapter's episode. 0 if the story doesn't have the chapter.
  int EpisodeNumberForChapter(const std::optional<std::string>& chapterId) const;
  /// The 1-based number of the chapter in its episode. 0 if the story doesn't have the chapter.
  int ChapterNumber(const std::optional<std::string>& chapterId) const;

  // These functions require a loaded story.

  const Episode& EpisodeAt(const ChapterPosition& position) const;
  const Chapter& ChapterAt(const ChapterPosition& position) const;
  /// Finds a chapter by the episode and the chapter number in a save from the server. After an update of the
  /// story, this can be a different chapter from the saved one.
  std::optional<ChapterPosition> FindChapterByNumber(const Records::ProgressRecord& record) const;
  /// Returns the last chapter of the record's episode. Returns nothing if the story no longer has that
  /// episode.
  std::optional<ChapterPosition> FindFinalChapterOfEpisode(const Records::ProgressRecord& record) const;

 private:
  std::size_t FindEpisodeIndex(const Records::ProgressRecord& record) const;
};

}  // namespace Plotvane
