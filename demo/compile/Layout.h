#pragma once

#include <filesystem>
#include <map>

#include "Assets.h"
#include "story/Scene2DData.h"

namespace Plotvane::Compile {

/// What scene.xml says.
struct Layout {
  std::filesystem::path file;
  Drama::Scene2DData data;
  /// Where each node of it stands.
  std::map<const void*, int> lines;
};

/// Layers, and nodes whose elements bear the name of their kind.
Layout ReadLayout(const std::filesystem::path& file, const RecordTypes& types, const Assets& assets);

}  // namespace Plotvane::Compile
