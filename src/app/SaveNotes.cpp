#include "app/SaveNotes.h"

#include "app/SaveTexts.h"
#include "base/Log.h"
#include "platform/files/LocalFileStore.h"
#include "storage/BinarySerializer.h"

namespace Plotvane {

void SaveNotes::Load(const std::string& language, const std::string& userId) {
  const std::string file = language + "/save.notes";
  // Another log-in brings nothing new.
  if (path == file && record.userId == userId) return;
  path = file;
  record = {};
  if (const auto bytes = files.Read(path))
    record = BinarySerializer(types).Deserialize<Data::SaveNotes>(*bytes).value_or(Data::SaveNotes());
  // Numbers of another account say nothing about this one.
  if (record.userId != userId) record = {.userId = userId};
}

SaveNotes::Note SaveNotes::Of(int season) const {
  const auto found = record.seasons.find(std::to_string(season));
  return found == record.seasons.end() ? Note() : found->second;
}

SaveNotes::Note SaveNotes::NoteOf(const Records::ProgressRecord& theirs) {
  return {.command_id = theirs.command_id,
          .story_id = theirs.story_id,
          .chapter_id = theirs.chapter_id,
          .digest = SaveTexts::Digest(theirs.data.value_or(""))};
}

bool SaveNotes::Has(const Records::ProgressRecord& theirs) const {
  const Note note = Of(theirs.episode_id);
  Note told = NoteOf(theirs);
  if (note.digest.empty()) told.digest.clear();
  return told == note;
}

bool SaveNotes::IsOlder(int season, const std::optional<Records::ProgressRecord>& theirs,
                        bool isSameChapter) const {
  const bool hasNote = record.seasons.contains(std::to_string(season));
  const Note note = Of(season);
  // A higher number: somebody has read on elsewhere. A lower one: the server's save is older.
  if (!theirs || theirs->command_id < note.command_id) return true;
  if (hasNote && theirs->command_id > note.command_id) return false;
  // Nobody has moved the reader, though the story may have moved its chapters.
  if (Has(*theirs)) return true;
  // Two devices have gone on from the same save, and the other one was the last that the server has heard.
  if (!note.digest.empty() && NoteOf(*theirs).digest != note.digest) return false;
  // A step between chapters reaches the server first. In the same chapter the reader stands further on here.
  return isSameChapter;
}

void SaveNotes::Write() const {
  if (path.empty()) return;
  auto bytes = BinarySerializer(types).Serialize(record);
  // Without the note the reader's chapter decides which save is the newer one.
  const auto warn = [] { Log::Warning("The number of the last save can't be kept"); };
  if (!bytes) return warn();
  files.WriteSoon(path, std::move(*bytes), warn);
}

}  // namespace Plotvane
