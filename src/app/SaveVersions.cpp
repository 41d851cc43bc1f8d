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

void SaveVersions::Load(const std::string& language, const std::string& userId) {
  const std::string file = language + "/save.notes";
  if (path == file && record.userId == userId) return;
  path = file;
  record = {};
  if (const auto bytes = files.Read(path))
    record = BinarySerializer(types).Deserialize<Data::SaveNotes>(*bytes).value_or(Data::SaveNotes());
  // Each account has its own numbering.
  if (record.userId != userId) record = {.userId = userId};
}

SaveVersions::Version SaveVersions::GetLastSynced(int serverEpisodeId) const {
  const auto found = record.episodes.find(std::to_string(serverEpisodeId));
  return found == record.episodes.end() ? Version() : found->second;
}

int SaveVersions::GetOrAssignNumber(int serverEpisodeId, const SaveData& save) {
  const Version last = GetLastSynced(serverEpisodeId);
  const bool isUnchanged = last.digest == DigestOf(save);
  return isUnchanged ? last.number : AssignNextNumber(serverEpisodeId, save);
}

int SaveVersions::AssignNextNumber(int serverEpisodeId, const SaveData& save) {
  const int number = GetLastSynced(serverEpisodeId).number + 1;
  Set(serverEpisodeId, {.number = number, .digest = DigestOf(save)});
  // Store the number before the upload: the process may be killed before the response arrives.
  Write();
  return number;
}

SaveVersions::Version SaveVersions::VersionOf(const Records::ProgressRecord& serverSave) {
  return {.number = serverSave.command_id, .digest = SaveDataJson::Digest(serverSave.data.value_or(""))};
}

void SaveVersions::SetLastReceived(const Records::ProgressRecord& serverSave) {
  Set(serverSave.episode_id, VersionOf(serverSave));
}

bool SaveVersions::IsLastSynced(const Records::ProgressRecord& serverSave) const {
  return GetLastSynced(serverSave.episode_id) == VersionOf(serverSave);
}

bool SaveVersions::IsLocalSaveNewest(const std::optional<Records::ProgressRecord>& serverSave) const {
  if (!serverSave) return true;
  return serverSave->command_id < GetLastSynced(serverSave->episode_id).number || IsLastSynced(*serverSave);
}

void SaveVersions::Write() const {
  if (path.empty()) return;
  // Don't store the new version if the last write of the save itself has failed, for example because the disk
  // is full: the old save would then be taken for the latest one. `savePath` makes this write depend on that
  // of the save.
  const auto savePath = std::filesystem::path(path).replace_filename(LocalSaveStore::FileName);
  files.WriteAsync(
      path, BinarySerializer(types).Serialize(record),
      [] { Log::Warning("Unable to store the version of the last uploaded save"); }, savePath);
}

}  // namespace Plotvane
