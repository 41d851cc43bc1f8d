#include "app/SaveVersions.h"

#include "app/LocalSaveStore.h"
#include "app/SaveDataJson.h"
#include "base/Log.h"
#include "platform/files/LocalFileStore.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {
namespace {

std::string DigestOf(const SaveData& save) {
  return SaveDataJson::Digest(SaveDataJson::Write(save));
}

}  // namespace

void SaveVersions::LoadFromFile(const std::string& language, const std::string& userId) {
  const std::string file = language + "/save.notes";
  if (path == file && record.userId == userId) return;
  path = file;
  record = {};
  if (const auto bytes = files.Read(path))
    record = BinarySerializer(types).Deserialize<Data::SaveNotes>(*bytes).value_or(Data::SaveNotes());
  // Save versions are counted per account, so start again if the file belongs to another account.
  if (record.userId != userId) record = {.userId = userId};
}

SaveVersions::Version SaveVersions::GetLastSyncedVersion(int serverEpisodeId) const {
  const auto found = record.episodes.find(std::to_string(serverEpisodeId));
  return found == record.episodes.end() ? Version() : found->second;
}

int SaveVersions::AssignNextRevisionIfChanged(int serverEpisodeId, const SaveData& save) {
  const Version last = GetLastSyncedVersion(serverEpisodeId);
  const bool isUnchanged = last.digest == DigestOf(save);
  return isUnchanged ? last.revision : AssignNextRevision(serverEpisodeId, save);
}

int SaveVersions::AssignNextRevision(int serverEpisodeId, const SaveData& save) {
  const int revision = GetLastSyncedVersion(serverEpisodeId).revision + 1;
  Set(serverEpisodeId, {.revision = revision, .digest = DigestOf(save)});
  // Store the revision before the upload: the process may be killed before the response arrives.
  WriteToFile();
  return revision;
}

SaveVersions::Version SaveVersions::VersionOf(const Records::ProgressRecord& serverSave) {
  return {.revision = serverSave.command_id, .digest = SaveDataJson::Digest(serverSave.data.value_or(""))};
}

void SaveVersions::SetLastSyncedSave(const Records::ProgressRecord& serverSave) {
  Set(serverSave.episode_id, VersionOf(serverSave));
}

bool SaveVersions::IsLastSyncedSave(const Records::ProgressRecord& serverSave) const {
  return GetLastSyncedVersion(serverSave.episode_id) == VersionOf(serverSave);
}

bool SaveVersions::IsLocalSaveNewest(const std::optional<Records::ProgressRecord>& serverSave) const {
  if (!serverSave) return true;
  return serverSave->command_id < GetLastSyncedVersion(serverSave->episode_id).revision ||
         IsLastSyncedSave(*serverSave);
}

void SaveVersions::WriteToFile() const {
  if (path.empty()) return;
  // If the save itself couldn't be written, for example because the disk is full, don't store its version
  // either: the old save on the disk would look up to date. With the save as the required file, `WriteAsync`
  // fails in this case.
  files.WriteAsync(
      path, BinarySerializer(types).Serialize(record),
      [] { Log::Warning("Unable to store the version of the last uploaded save"); }, SavePath());
}

std::string SaveVersions::SavePath() const {
  return std::filesystem::path(path).replace_filename(LocalSaveStore::FileName);
}

}  // namespace Plotvane
