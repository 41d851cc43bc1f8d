#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/Fields.h"
#include "base/Random.h"
#include "storage/Record.h"

namespace Plotvane {

/// Base of the descriptions from which scene nodes are created. Each kind of node has its own description
/// type.
struct NodeDescription : Record {
  std::string id = NewGuid();

  static constexpr auto Fields = Members(Field{"id", &NodeDescription::id});
};

using NodeDescriptionPtr = std::shared_ptr<NodeDescription>;

struct LayerDescription {
  std::string name;
  /// Parallax factor: how strongly camera movement and zoom affect the layer.
  float influence = 1;

  static constexpr auto Fields =
      Members(Field{"name", &LayerDescription::name}, Field{"influence", &LayerDescription::influence});
};

namespace Drama {

/// The layout of a story's scene.
struct Scene2DData {
  /// Size of the screen for which the scene was designed.
  int width = 0, height = 0;
  std::vector<LayerDescription> layers;
  /// The objects that `Commands::Scene2D::AddObject` can add.
  std::vector<NodeDescriptionPtr> descriptions;

  static constexpr auto Fields =
      Members(Field{"width", &Scene2DData::width}, Field{"height", &Scene2DData::height},
              Field{"layers", &Scene2DData::layers}, Field{"descriptions", &Scene2DData::descriptions});
};

}  // namespace Drama
}  // namespace Plotvane
