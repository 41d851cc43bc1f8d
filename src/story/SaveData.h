#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// Where the player is in a story.
struct SaveData {
  std::optional<std::string> nickName;
  /// By this variable the story calls the reader so. It isn't among those that are saved.
  static constexpr const char* NickNameVariable = "player";
  std::optional<std::string> episodeId;
  std::optional<std::string> chapterId;
  /// The last command reached; absent at the start of a chapter.
  std::optional<std::string> commandId;
  std::map<std::string, std::string> variables;
  /// The variables as the chapter began, so that it can be restarted.
  std::map<std::string, std::string> variablesInit;

  /// Whether both stand at the same place under the same name, without regard to letter case and variables.
  bool Compare(const SaveData& other) const;
  bool operator==(const SaveData&) const = default;

  static constexpr auto Fields() {
    return Members(Field{"nickName", &SaveData::nickName}, Field{"episodeId", &SaveData::episodeId},
                   Field{"chapterId", &SaveData::chapterId}, Field{"commandId", &SaveData::commandId},
                   Field{"variables", &SaveData::variables},
                   Field{"variablesInit", &SaveData::variablesInit});
  }
};

}  // namespace Plotvane
