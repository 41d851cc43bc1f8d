#pragma once

#include <optional>
#include <string>

#include "records/Progress.h"
#include "story/AppData.h"

namespace Plotvane {

class LocalFileStore;
class RecordTypes;

/// Decides whether the local or the server's save is newer. The server keeps one save per episode, with a
/// number that increases each time the player reaches a new position on any device. This class remembers the
/// number and the digest of the last save that this device sent or received. The local save is the newest if
/// the server still has that same save, or one with a lower number. If two devices were used at the same
/// time, the one that uploaded more positions wins.
class SaveVersions {
 public:
  using Version = Data::SaveNote;

  SaveVersions(const LocalFileStore& files, const RecordTypes& types) : files(files), types(types) {}

  /// Loads the stored versions of the player's saves in a language. Does nothing if they are already loaded.
  void Load(const std::string& language, const std::string& userId);

  // `serverEpisodeId` is the `episode_id` of the server's records.

  /// Returns the version that this device last sent or received. Its number is 0 if there is none.
  Version GetLastSynced(int serverEpisodeId) const;

  /// Returns the number with which a save is uploaded. An unchanged save keeps its number: a higher one could
  /// replace a newer save from another device.
  int GetOrAssignNumber(int serverEpisodeId, const SaveData& save);
  /// Returns the next number, even if the save is unchanged. Used when the player ends or starts a chapter:
  /// the server may refuse a number that it already has, and the story can't continue without these requests.
  int AssignNextNumber(int serverEpisodeId, const SaveData& save);

  /// Remembers the server's save as the last one received. Call `Write` to store this.
  void SetLastReceived(const Records::ProgressRecord& serverSave);
  void Write() const;

  /// Whether the server's save is the last one that this device sent or received.
  bool IsLastSynced(const Records::ProgressRecord& serverSave) const;
  /// Whether the server has no newer save than this device, or none at all.
  bool IsLocalSaveNewest(const std::optional<Records::ProgressRecord>& serverSave) const;

 private:
  static Version VersionOf(const Records::ProgressRecord& serverSave);
  void Set(int serverEpisodeId, const Version& version) {
    record.episodes[std::to_string(serverEpisodeId)] = version;
  }

  const LocalFileStore& files;
  const RecordTypes& types;
  std::string path;
  Data::SaveNotes record;
};

}  // namespace Plotvane
