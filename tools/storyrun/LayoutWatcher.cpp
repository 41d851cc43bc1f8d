#include "LayoutWatcher.h"

#include <fstream>
#include <iterator>

using namespace Plotvane;

namespace {

constexpr double SecondsBetweenChecks = 0.25;

}  // namespace

LayoutWatcher::LayoutWatcher(std::filesystem::path path, const RecordTypes& types)
    : file(std::move(path)), types(types), loadedVersion(ReadModificationTime()) {}

std::filesystem::file_time_type LayoutWatcher::ReadModificationTime() const {
  std::error_code ignored;
  return std::filesystem::last_write_time(file, ignored);
}

/// Returns the new layout if the file has changed since the last successful call.
std::optional<Drama::Scene2DData> LayoutWatcher::PollChange(double now) {
  if (now < nextCheck) return {};
  nextCheck = now + SecondsBetweenChecks;
  const auto version = ReadModificationTime();
  if (version == loadedVersion) return {};
  std::ifstream stream(file, std::ios::binary);
  const Bytes bytes{std::istreambuf_iterator<char>(stream), std::istreambuf_iterator<char>()};
  auto layout = DramaLoader(types).LoadScene2DData(ByteView(bytes));
  // Another program may still be writing the file. If it can't be read yet, the next check tries again.
  if (layout) loadedVersion = version;
  return layout;
}
