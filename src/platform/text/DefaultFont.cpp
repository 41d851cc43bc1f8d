#include "platform/text/DefaultFont.h"

#include <fstream>

#include "base/Assets.h"

namespace Plotvane {

std::shared_ptr<const Font> LoadDefaultFont(std::string& error) {
  const auto listPath = AssetPath("fonts/fonts.txt");
  std::ifstream list(listPath);
  if (!list) {
    error = "No text can be shown: the list of fonts is missing, " + listPath.string();
    return nullptr;
  }
  std::vector<std::string> fontPaths;
  for (std::string line; std::getline(list, line);) {
    const bool isComment = line.starts_with('#');
    // Relative paths are relative to the folder of the list.
    if (!line.empty() && !isComment) fontPaths.push_back((listPath.parent_path() / line).string());
  }
  return Font::Load(fontPaths, error);
}

}  // namespace Plotvane
