#include <cstdlib>

#include "TemporaryFolder.h"
#include "platform/files/Files.h"
#include "platform/files/Journal.h"
#include "platform/files/Settings.h"

using namespace Plotvane;

namespace {

/// What was intact stays, and a new record comes behind it.
void TryJournal(const std::filesystem::path& file) {
  Journal journal(file);
  std::vector<Bytes> records = journal.Read();
  records.push_back(Bytes(9, 1));
  journal.Add(records.back());
  if (!journal.Write() || Journal(file).Read() != records) std::abort();

  records.resize(records.size() / 2);
  journal.Cut(records.size());
  records.emplace_back();
  journal.Add({});
  if (!journal.Write() || Journal(file).Read() != records) std::abort();
}

/// What could be read is still there when something else has changed.
void TrySettings(const std::filesystem::path& file) {
  std::string name;
  {
    Settings settings(file);
    name = settings.GetText("uuid");
    settings.SetInt("ep_count", 3);
  }
  const Settings again(file);
  if (again.GetText("uuid") != name || again.GetInt("ep_count") != 3) std::abort();
}

}  // namespace

/// Files of the home folder that are damaged in any way.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const TemporaryFolder folder;
  for (const auto tryFile : {TryJournal, TrySettings}) {
    const auto file = folder.path / "file";
    if (!Files::Write(file, {data, size})) tryFile(file);
  }
  return 0;
}
