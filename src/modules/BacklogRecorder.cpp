#include "modules/BacklogRecorder.h"

#include <charconv>
#include <utility>

#include "base/Log.h"
#include "platform/files/LocalFileStore.h"
#include "platform/text/JapaneseTextWrap.h"

namespace Plotvane {
namespace {

/// So many marks are worth a new text file when the next evening begins.
constexpr std::size_t ManyMarks = 200;

/// One entry of the journal: the lines read since the one before, and where the reader was then.
struct Entry {
  Engine::Target position;
  /// The position's own moment has been read.
  bool isBehind = false;
  std::string lines;
};

Bytes Pack(const Entry& entry) {
  std::string record = entry.isBehind ? "b" : "-";
  record += entry.position ? "@" + *entry.position : "";
  record += '\0' + entry.lines;
  return Bytes(record.begin(), record.end());
}

Entry Unpack(const Bytes& bytes) {
  const std::string record(bytes.begin(), bytes.end());
  const std::size_t end = std::min(record.find('\0'), record.size());
  Entry entry{.isBehind = record.starts_with('b')};
  if (end > 1) entry.position = record.substr(2, end - 2);
  if (end < record.size()) entry.lines = record.substr(end + 1);
  return entry;
}

/// The journal's first record says to which text file it belongs, by its length.
Bytes Heading(std::size_t fileLength) {
  const std::string length = std::to_string(fileLength);
  return Bytes(length.begin(), length.end());
}
std::size_t LengthIn(const Bytes& heading) {
  const std::string text(heading.begin(), heading.end());
  std::size_t length = 0;
  std::from_chars(text.data(), text.data() + text.size(), length);
  return length;
}

}  // namespace

void BacklogRecorder::Load(const std::string& path, const Engine::Target& position) {
  filePath = path;
  store.Finish();
  auto opened = store.OpenJournal(path + ".journal");
  journal = opened ? std::make_shared<Journal>(std::move(*opened)) : nullptr;
  text = store.ReadText(path).value_or("");
  fileLength = markedLength = text.size();
  marks.clear();
  newLine.reset();
  knownUntil.reset();

  const std::vector<Bytes> records = journal ? journal->Read() : std::vector<Bytes>();
  lacksState = records.empty();
  if (lacksState) return;
  // A new text file is written before its journal: it has the lines of the old one already.
  if (LengthIn(records[0]) < fileLength) return Rewrite();
  // A damaged text file has gone back to its previous version, and the lines here are newer still.
  const bool isTextOlder = LengthIn(records[0]) > fileLength;

  std::vector<Entry> entries;
  for (std::size_t i = 1; i < records.size(); ++i) entries.push_back(Unpack(records[i]));
  std::size_t count = entries.size();
  while (count > 0 && entries[count - 1].position != position) --count;
  const bool isKnown = count > 0;
  // A position from elsewhere: all that was read here is still worth reading.
  if (!isKnown) count = entries.size();
  for (std::size_t i = 0; i < count; ++i) text += entries[i].lines;
  if (isKnown && entries[count - 1].isBehind) knownUntil = position;
  journal->Cut(count + 1);
  markedLength = text.size();
  if (isTextOlder || count >= ManyMarks) Rewrite();
}

void BacklogRecorder::Rewrite() {
  if (!journal) return;
  // Without the new text file, the old one and its journal still belong together.
  const auto isKept = std::make_shared<bool>(true);
  store.WriteSoon(filePath, Bytes(text.begin(), text.end()), [isKept] { *isKept = false; });
  store.RunSoon([isKept, journal = journal] {
    if (*isKept) journal->Cut(0);
  });
  fileLength = markedLength = text.size();
  marks.clear();
  if (knownUntil) marks.push_back(Pack({.position = knownUntil, .isBehind = true}));
  Save();
}

void BacklogRecorder::Mark(const Engine::Target& position) {
  FinishLine();
  shownLines.clear();
  const bool isBehind = position && engine.Timeline().IsCurrent(*position);
  marks.push_back(Pack({position, isBehind, text.substr(markedLength)}));
  markedLength = text.size();
}

void BacklogRecorder::Save() {
  if (!journal) return;
  store.RunSoon([journal = journal, marks = std::exchange(marks, {}), heading = Heading(fileLength),
                 filePath = filePath] {
    if (journal->IsEmpty()) journal->Add(heading);
    for (const Bytes& mark : marks) journal->Add(mark);
    if (!journal->Write()) Log::Error("Unable to write the backlog " + filePath);
  });
}

void BacklogRecorder::Clear() {
  text.clear();
  markedLength = 0;
  marks.clear();
  newLine.reset();
  knownUntil.reset();
  lacksState = false;
  Rewrite();
}

std::string BacklogRecorder::GetText() {
  FinishLine();
  return text;
}

void BacklogRecorder::UpdateModule(CommandTimeline&, float) {
  FinishLine();
}

bool BacklogRecorder::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) {
  if (auto line = std::dynamic_pointer_cast<Commands::UI::Text>(command)) {
    timeline.AddEvent("", line->startTime, [this, &timeline, line](float) { Record(timeline, line); });
  }
  if (knownUntil && command->id == *knownUntil)
    timeline.AddEvent("", command->startTime, [this](float) { knownUntil.reset(); });
  return false;
}

void BacklogRecorder::Record(const CommandTimeline& timeline,
                             const std::shared_ptr<Commands::UI::Text>& line) {
  // Not read at all, or read before the program was closed.
  if (timeline.IsSkipping() || knownUntil) return;
  if (timeline.IsRepeating() && !(timeline.IsResuming() && lacksState)) return;
  // A line that is shown again at once, only to change its look, has been read once; so has one of a part
  // that repeats itself until the reader does something.
  if ((line->disableTyping && line->text == lastText) || !shownLines.insert(line).second) return;
  FinishLine();
  lastText = line->text;
  newLine = line;
}

void BacklogRecorder::FinishLine() {
  const auto line = std::exchange(newLine, nullptr);
  if (!line) return;
  const std::string speaker = engine.ReplaceVariables(line->speaker);
  std::string words = engine.ReplaceVariables(line->text);
  if (!speaker.empty()) words = speaker + ": " + words;
  if (japaneseMode) words = JapaneseTextWrap::WrapJapanese(words, jpCharsPerLine).value_or(words);
  words += "\n";
  // The same holds for the last line of the evening before.
  if (line->disableTyping && (text == words || text.ends_with("\n" + words))) return;
  text += words;
}

}  // namespace Plotvane
