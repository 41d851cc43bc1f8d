#pragma once

#include <string>

#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// An emitter of a particle bundle on one layer. It stands here because a command of the story can place one
/// as well as a layout can.
struct ParticlesDescription : NodeDescription {
  std::string path, atlasPath, emitter, layer;
  float x = 0, y = 0, scale = 1;
  /// Counter-clockwise, in radians.
  float rotation = 0;

  using Base = NodeDescription;
  static constexpr auto Fields() {
    return Members(
        Field{"path", &ParticlesDescription::path}, Field{"atlasPath", &ParticlesDescription::atlasPath},
        Field{"emitter", &ParticlesDescription::emitter}, Field{"layer", &ParticlesDescription::layer},
        Field{"x", &ParticlesDescription::x}, Field{"y", &ParticlesDescription::y},
        Field{"scale", &ParticlesDescription::scale}, Field{"rotation", &ParticlesDescription::rotation});
  }
};

}  // namespace Plotvane::Scene2DNodes
