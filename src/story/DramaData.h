#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Fields.h"
#include "base/Random.h"

namespace Plotvane::Drama {

/// A story with its episodes and chapters, and the files that they need.
struct DramaData {
  enum class Orientation { Portrait, Landscape };

  struct Chapter {
    std::string id = NewGuid();
    /// Path of the file with the chapter's states.
    std::string path;
    /// Data for the engine's modules, by module name. For "Scene2D" it is the path of the scene layout.
    std::map<std::string, std::string> modules;
    /// Files that must be downloaded before the chapter is played.
    std::vector<std::string> assets;

    static constexpr auto Fields =
        Members(Field{"id", &Chapter::id}, Field{"path", &Chapter::path}, Field{"modules", &Chapter::modules},
                Field{"assets", &Chapter::assets});
  };

  struct Episode {
    std::string id = NewGuid();
    std::string name;
    /// Path of an image. Can be empty.
    std::string thumbnail;
    std::vector<Chapter> chapters;

    static constexpr auto Fields =
        Members(Field{"id", &Episode::id}, Field{"name", &Episode::name},
                Field{"thumbnail", &Episode::thumbnail}, Field{"chapters", &Episode::chapters});
  };

  std::string id = NewGuid();
  /// Name of the package with the story's downloads.
  std::string package;
  std::string lang;
  /// Nickname of players who haven't chosen one.
  std::string defaultPlayerName;
  Orientation orientation = Orientation::Portrait;
  std::vector<Episode> episodes;

  /// Index of an episode in the story, and of a chapter in that episode.
  struct ChapterPosition {
    std::size_t episode = 0, chapter = 0;
    bool operator==(const ChapterPosition&) const = default;
  };
  /// Returns nothing if `chapterId` has no value, or if the story doesn't have this chapter.
  std::optional<ChapterPosition> FindChapter(const std::optional<std::string>& chapterId) const {
    for (std::size_t episode = 0; episode < episodes.size(); ++episode) {
      const std::vector<Chapter>& chapters = episodes[episode].chapters;
      for (std::size_t chapter = 0; chapter < chapters.size(); ++chapter) {
        if (chapters[chapter].id == chapterId) return ChapterPosition{episode, chapter};
      }
    }
    return {};
  }
  /// Returns the chapter that follows in the same episode. Returns null after the last one, or if the story
  /// doesn't have the given chapter.
  const Chapter* FindNextChapter(const std::optional<std::string>& chapterId) const {
    const auto position = FindChapter(chapterId);
    if (!position) return nullptr;
    const std::vector<Chapter>& chapters = episodes[position->episode].chapters;
    const std::size_t next = position->chapter + 1;
    return next < chapters.size() ? &chapters[next] : nullptr;
  }

  static constexpr auto Fields =
      Members(Field{"id", &DramaData::id}, Field{"package", &DramaData::package},
              Field{"lang", &DramaData::lang}, Field{"defaultPlayerName", &DramaData::defaultPlayerName},
              Field{"orientation", &DramaData::orientation}, Field{"episodes", &DramaData::episodes});
};

constexpr auto NamesOf(DramaData::Orientation) {
  return std::to_array<std::string_view>({"Portrait", "Landscape"});
}

}  // namespace Plotvane::Drama
