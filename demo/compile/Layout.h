#pragma once

#include <filesystem>
#include <map>

#include "Assets.h"
#include "story/Scene2DData.h"

namespace Plotvane::Compile {

/// The content of scene.xml: layers, and descriptions of the objects that commands can add to the scene.
struct Layout {
  std::filesystem::path file;
  Drama::Scene2DData data;
  /// Line numbers of the nodes in `data`, for messages.
  std::map<const void*, int> lines;
};

/// XML elements have the names of layers' and nodes' types. Their attributes and child elements are the
/// members of the records.
Layout ReadLayout(const std::filesystem::path& file, const RecordTypes& types, const Assets& assets);

}  // namespace Plotvane::Compile
