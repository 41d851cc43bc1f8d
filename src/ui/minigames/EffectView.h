#pragma once

#include <memory>
#include <string>

#include "base/Random.h"
#include "particles/ParticleEffect.h"
#include "platform/graphics/Graphics.h"
#include "platform/ui/Element.h"

namespace Plotvane {

/// A UI element that plays a particle effect around its center.
class EffectView : public Ui::Element {
 public:
  using Bundle = std::shared_ptr<const Particles::ParticleBundle>;

  /// Loads effects that ship with the application: the files NAME.json and NAME-atlas.json below `assets/`.
  /// Returns null if one of them or their texture can't be read.
  static Bundle LoadBundle(Graphics& graphics, const std::string& name);

  /// `emitterName`: the bundle's emitter to play. It also becomes the name of the element.
  EffectView(Bundle bundle, const std::string& emitterName, Random& random);

  /// Plays the effect from its beginning.
  void Start();
  void Stop() { effect.reset(); }

  void Update(float seconds) override;
  void Paint(Ui::ElementPainter& painter) const override;

 private:
  const Bundle bundle;
  const Particles::LoadedEmitter* const emitter;
  Random& random;
  std::unique_ptr<Particles::ParticleEffect> effect;
};

}  // namespace Plotvane
