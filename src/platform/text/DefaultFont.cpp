#include "platform/text/DefaultFont.h"

#include <fstream>

#include "base/Assets.h"

namespace Plotvane {

std::shared_ptr<const Font> LoadDefaultFont(std::string& error) {
  const auto list = AssetPath("fonts/fonts.txt");
  std::vector<std::string> files;
  std::ifstream stream(list);
  if (!stream) {
    error = "No text can be shown: the list of fonts is missing, " + list.string();
    return nullptr;
  }
  for (std::string line; std::getline(stream, line);) {
    // Names without a folder lie beside the list.
    if (!line.empty() && line.front() != '#') files.push_back((list.parent_path() / line).string());
  }
  return Font::Load(files, error);
}

}  // namespace Plotvane
