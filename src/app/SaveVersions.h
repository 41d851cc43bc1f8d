#pragma once

#include <optional>
#include <string>

#include "records/Progress.h"
#include "story/AppData.h"

namespace Plotvane {

class LocalFileStore;
class RecordTypes;

/// Decides whether the local or the server's save is newer. The server keeps one save per episode. The save's
/// revision is a number that increases each time the player reaches a new position on any device; the server
/// calls it `command_id`. This class remembers the revision and the digest of the last save that this device
/// sent or received. The local save is the newest if the server still has that same save, or one with a lower
/// revision. If two devices were used at the same time, the one that uploaded more positions wins.
class SaveVersions {
 public:
  using Version = Data::SaveNote;

  SaveVersions(const LocalFileStore& files, const RecordTypes& types) : files(files), types(types) {}

  /// Loads the file with the versions of the player's saves in one language. Does nothing if it is already
  /// loaded.
  void LoadFromFile(const std::string& language, const std::string& userId);

  // `serverEpisodeId` is the `episode_id` of the server's records.

  /// Returns the version that this device last sent or received. Its revision is 0 if there is none.
  Version GetLastSyncedVersion(int serverEpisodeId) const;

  /// Returns the revision with which a save is uploaded. An unchanged save keeps its revision: a higher one
  /// could replace a newer save from another device.
  int AssignNextRevisionIfChanged(int serverEpisodeId, const SaveData& save);
  /// Returns a new revision, even if the save is unchanged. Use this for requests that end or start a
  /// chapter: the server may refuse a revision that it already has, and the story can't continue until the
  /// request succeeds.
  int AssignNextRevision(int serverEpisodeId, const SaveData& save);

  /// Records the server's save as the last synced one. The next revision continues from its revision. Call
  /// `WriteToFile` to store this on the disk.
  void SetLastSyncedSave(const Records::ProgressRecord& serverSave);
  /// Writes the versions to the file asynchronously.
  void WriteToFile() const;
  /// Returns the path of the local save that these versions belong to.
  std::string SavePath() const;

  /// Whether the server's save is the last one that this device sent or received.
  bool IsLastSyncedSave(const Records::ProgressRecord& serverSave) const;
  /// Whether the local save is at least as new as the server's. Also true if the server has no save.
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
