#pragma once

#include <filesystem>

#include "Assets.h"
#include "story/Scene2DData.h"

namespace Plotvane::Compile {

/// Reads scene.xml: layers, and nodes whose elements bear the name of their kind.
Drama::Scene2DData ReadLayout(const std::filesystem::path& file, const RecordTypes& types,
                              const Assets& assets);

}  // namespace Plotvane::Compile
