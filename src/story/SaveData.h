#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// A save: the player's position in a story, and the story's variables.
struct SaveData {
  std::optional<std::string> nickName;
  /// Name of the story variable for the nickname. Saves contain the nickname in `nickName` instead of in
  /// `variables`.
  static constexpr const char* NickNameVariable = "player";
  std::optional<std::string> episodeId;
  std::optional<std::string> chapterId;
  /// Id of the command or state at which the story continues. No value at the start of a chapter.
  std::optional<std::string> commandId;
  std::map<std::string, std::string> variables;
  /// The variables at the start of the chapter. Restarting the chapter restores them.
  std::map<std::string, std::string> variablesInit;

  /// Whether both saves have the same position and nickname. Ignores variables and letter case.
  bool Compare(const SaveData& other) const;
  bool operator==(const SaveData&) const = default;

  static constexpr auto Fields =
      Members(Field{"nickName", &SaveData::nickName}, Field{"episodeId", &SaveData::episodeId},
              Field{"chapterId", &SaveData::chapterId}, Field{"commandId", &SaveData::commandId},
              Field{"variables", &SaveData::variables}, Field{"variablesInit", &SaveData::variablesInit});
};

}  // namespace Plotvane
