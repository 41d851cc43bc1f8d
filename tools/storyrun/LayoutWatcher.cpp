#include "LayoutWatcher.h"

#include <fstream>
#include <iterator>

using namespace Plotvane;

namespace {

constexpr double SecondsBetweenLooks = 0.25;

}  // namespace

LayoutWatcher::LayoutWatcher(std::filesystem::path path, const RecordTypes& types)
    : file(std::move(path)), types(types), known(TimeOfFile()) {}

std::filesystem::file_time_type LayoutWatcher::TimeOfFile() const {
  std::error_code problem;
  return std::filesystem::last_write_time(file, problem);
}

std::optional<Drama::Scene2DData> LayoutWatcher::PollChange(double now) {
  if (now < nextLook) return {};
  nextLook = now + SecondsBetweenLooks;
  const auto time = TimeOfFile();
  if (time == known) return {};
  std::ifstream stream(file, std::ios::binary);
  const Bytes bytes{std::istreambuf_iterator<char>(stream), std::istreambuf_iterator<char>()};
  auto layout = DramaLoader(types).LoadScene2DData(ByteView(bytes));
  // It may be half written: then the next look finds it.
  if (layout) known = time;
  return layout;
}
