#pragma once

#include <string>

#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// Describes a particle effect. Declared separately from `ParticlesNode`, because the `Particles` command
/// also creates such a description.
struct ParticlesDescription : NodeDescription {
  /// `emitter` is the name of one of the emitters in the file at `path`.
  std::string path, atlasPath, emitter, layer;
  float x = 0, y = 0, scale = 1;
  /// The counterclockwise rotation in radians.
  float rotation = 0;

  using Base = NodeDescription;
  static constexpr auto Fields = Members(
      Field{"path", &ParticlesDescription::path}, Field{"atlasPath", &ParticlesDescription::atlasPath},
      Field{"emitter", &ParticlesDescription::emitter}, Field{"layer", &ParticlesDescription::layer},
      Field{"x", &ParticlesDescription::x}, Field{"y", &ParticlesDescription::y},
      Field{"scale", &ParticlesDescription::scale}, Field{"rotation", &ParticlesDescription::rotation});
};

}  // namespace Plotvane::Scene2DNodes
