#include "SourceFiles.h"

#include <algorithm>

#include "Letters.h"
#include "StoryError.h"
#include "platform/files/Files.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {
namespace {

/// Whether a path in `folder` is outside of it after all links have been followed.
bool LeadsOutOf(const fs::path& folder, const fs::path& path) {
  const fs::path target = fs::weakly_canonical(path).lexically_relative(fs::canonical(folder));
  return target.empty() || *target.begin() == "..";
}

/// Returns an existing path in `folder` whose normalized name is the same as that of `name`, or else
/// `folder / name`.
fs::path FindPath(const fs::path& folder, const std::string& name) {
  if (fs::exists(folder / name)) return folder / name;
  const auto files = Files::ListRecursively(folder).value_or(std::vector<fs::path>());
  const auto match = std::ranges::find_if(files, [&](const fs::path& file) {
    return Plain(file.lexically_relative(folder).string()) == Plain(name);
  });
  return match == files.end() ? folder / name : *match;
}

}  // namespace

std::optional<fs::path> FindFile(const fs::path& folder, const std::string& name) {
  if (name.empty()) return {};
  // The compiled story has the file under the same name, so "a/../b" can't be accepted either.
  if (Files::ResolveInside(folder, name) != folder / name)
    throw StoryError("invalid file name \"" + name + "\"; write it relative to " + folder.string() +
                     " and without \"..\"");
  const fs::path path = FindPath(folder, name);
  if (!fs::is_regular_file(path)) return {};
  if (LeadsOutOf(folder, path))
    throw StoryError("\"" + name + "\" is a link to a file outside of " + folder.string() +
                     "; copy the file instead");
  return path;
}

std::ifstream OpenSourceFile(const fs::path& file) {
  const auto path = FindFile(file.parent_path(), file.filename());
  if (!path) throw StoryError("file " + file.string() + " not found");
  std::ifstream stream(*path);
  if (!stream) throw StoryError("can't read " + file.string());
  return stream;
}

std::string ReadTextFile(const fs::path& folder, const std::string& name) {
  const auto path = FindFile(folder, name);
  return path ? std::string(AsText(Files::Read(*path).value_or(Bytes()))) : "";
}

void CheckOutputFolder(const fs::path& folder) {
  if (!fs::exists(folder)) return;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (entry.is_symlink() && LeadsOutOf(folder, entry.path()))
      throw StoryError("the link " + entry.path().string() + " leads out of the output folder; delete it");
  }
}

}  // namespace Plotvane::Compile
