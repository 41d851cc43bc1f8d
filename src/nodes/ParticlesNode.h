#pragma once

#include <memory>

#include "particles/ParticleEffect.h"
#include "particles/ParticleRenderer.h"
#include "scene/Node.h"
#include "scene/ParticlesDescription.h"
#include "scene/SceneServices.h"

namespace Plotvane::Scene2DNodes {

/// Snow, sparks or dust: one emitter of a particle bundle. Hidden, it stands still, and it goes on from there
/// when it is shown again.
class ParticlesNode : public Node {
 public:
  using Description = ParticlesDescription;

  static void Register(NodeRegistry& registry);

  /// The emitter belongs to the bundle.
  ParticlesNode(const SceneServices& services, std::shared_ptr<const Particles::ParticleBundle> bundle,
                const Particles::Emitter& emitter, const Description& description);

  void ApplyLayerColor(const SceneLayer&, const Tint&) override;
  void Update(float seconds) override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;

 private:
  std::shared_ptr<const Particles::ParticleBundle> bundle;
  Affine place;
  Particles::ParticleEffect effect;
  std::unique_ptr<Particles::ParticleRenderer> renderer;
};

}  // namespace Plotvane::Scene2DNodes
