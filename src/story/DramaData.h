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

/// A story: what its episodes and chapters are and which files they need.
struct DramaData {
  enum class Orientation { Portrait, Landscape };

  struct Chapter {
    std::string id = NewGuid();
    /// The file that holds the chapter's states.
    std::string path;
    /// What single modules need, by their names: "Scene2D" has the path of the scene layout.
    std::map<std::string, std::string> modules;
    /// The files to have before the chapter plays.
    std::vector<std::string> assets;

    static constexpr auto Fields() {
      return Members(Field{"id", &Chapter::id}, Field{"path", &Chapter::path},
                     Field{"modules", &Chapter::modules}, Field{"assets", &Chapter::assets});
    }
  };

  struct Episode {
    std::string id = NewGuid();
    std::string name;
    /// Path of a picture; may be empty.
    std::string thumbnail;
    std::vector<Chapter> chapters;

    static constexpr auto Fields() {
      return Members(Field{"id", &Episode::id}, Field{"name", &Episode::name},
                     Field{"thumbnail", &Episode::thumbnail}, Field{"chapters", &Episode::chapters});
    }
  };

  std::string id = NewGuid();
  /// Names the story's downloads.
  std::string package;
  std::string lang;
  /// For players who have not named themselves.
  std::string defaultPlayerName;
  Orientation orientation = Orientation::Portrait;
  std::vector<Episode> episodes;

  /// Index of an episode and of a chapter in it.
  struct ChapterPosition {
    std::size_t episode = 0, chapter = 0;
    bool operator==(const ChapterPosition&) const = default;
  };
  /// None when the story has no such chapter.
  std::optional<ChapterPosition> FindChapter(const std::optional<std::string>& chapterId) const {
    for (ChapterPosition place; place.episode < episodes.size(); ++place.episode) {
      const auto& chapters = episodes[place.episode].chapters;
      for (place.chapter = 0; place.chapter < chapters.size(); ++place.chapter) {
        if (chapters[place.chapter].id == chapterId) return place;
      }
    }
    return {};
  }

  static constexpr auto Fields() {
    return Members(Field{"id", &DramaData::id}, Field{"package", &DramaData::package},
                   Field{"lang", &DramaData::lang}, Field{"defaultPlayerName", &DramaData::defaultPlayerName},
                   Field{"orientation", &DramaData::orientation}, Field{"episodes", &DramaData::episodes});
  }
};

constexpr auto NamesOf(DramaData::Orientation) {
  return std::to_array<std::string_view>({"Portrait", "Landscape"});
}

}  // namespace Plotvane::Drama
