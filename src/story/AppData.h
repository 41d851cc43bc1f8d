#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/Fields.h"
#include "base/OrderedMap.h"
#include "story/DramaData.h"
#include "story/SaveData.h"

/// Contents of the files that the application writes.
namespace Plotvane::Data {

/// "drama.dat": the downloaded description of the story.
struct DramaData {
  /// Hash from the server's manifest. If the manifest now has a different hash, the story was updated.
  std::string hash;
  std::optional<Drama::DramaData> drama;
  /// Hashes of the story's files, by path.
  OrderedMap<std::string, std::string> assets;
  /// Names under which analytics reports the options of choices. The keys are the chapter's id and the id of
  /// the option's command.
  std::map<std::string, std::map<std::string, std::string>> choiceMetrics;

  static constexpr auto Fields =
      Members(Field{"hash", &DramaData::hash}, Field{"drama", &DramaData::drama},
              Field{"assets", &DramaData::assets}, Field{"choiceMetrics", &DramaData::choiceMetrics});
};

/// "lang.dat": the texts of one language.
struct I18NData {
  int languageId = 0;
  std::string version;
  std::map<std::string, std::string> data;

  static constexpr auto Fields =
      Members(Field{"languageId", &I18NData::languageId}, Field{"version", &I18NData::version},
              Field{"data", &I18NData::data});
};

/// Variables of a save in an old format.
struct LegacyVarsData {
  std::map<std::string, float> fvar;
  std::map<std::string, std::string> svar;

  static constexpr auto Fields =
      Members(Field{"fvar", &LegacyVarsData::fvar}, Field{"svar", &LegacyVarsData::svar});
};

/// "save.data": the last save on this device.
struct LocalSaveData {
  /// The player's id on the server.
  std::string userId;
  std::optional<SaveData> data;

  static constexpr auto Fields =
      Members(Field{"userId", &LocalSaveData::userId}, Field{"data", &LocalSaveData::data});
};

/// Identifies a version of an episode's save on the server.
struct SaveNote {
  /// Increases each time the player reaches a new position. Stored as `command_id`, which is the server's
  /// name for it.
  int revision = 0;
  /// MD5 of the whole save. Needed because two devices can upload different saves with the same revision.
  std::string digest;

  bool operator==(const SaveNote&) const = default;
  static constexpr auto Fields =
      Members(Field{"command_id", &SaveNote::revision}, Field{"digest", &SaveNote::digest});
};

/// "save.notes": for each episode, the version of the save that this device last downloaded or uploaded.
struct SaveNotes {
  std::string userId;
  /// The keys are the server's ids of the episodes, as strings. Stored as `seasons`, the name in existing
  /// files.
  std::map<std::string, SaveNote> episodes;

  static constexpr auto Fields =
      Members(Field{"userId", &SaveNotes::userId}, Field{"seasons", &SaveNotes::episodes});
};

}  // namespace Plotvane::Data
