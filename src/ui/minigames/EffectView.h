#pragma once

#include <memory>
#include <string>

#include "base/Random.h"
#include "particles/ParticleEffect.h"
#include "platform/graphics/Graphics.h"
#include "platform/ui/Element.h"

namespace Plotvane {

/// A particle effect among the elements of a screen, around the middle of this one.
class EffectView : public Ui::Element {
 public:
  using Bundle = std::shared_ptr<const Particles::ParticleBundle>;

  /// One of the program's own bundles with the atlas beside it: NAME.json and NAME-atlas.json below
  /// `assets/`. Null when it can't be read.
  static Bundle LoadBundle(Graphics& graphics, const std::string& name);

  /// Bears the name of the emitter that it plays.
  EffectView(Bundle bundle, const std::string& emitter, Random& random);

  /// From its beginning.
  void Start();
  void Stop() { effect.reset(); }

  void Update(float seconds) override;
  void Paint(Ui::ElementPainter& painter) const override;

 private:
  const Bundle bundle;
  const Particles::Emitter* const emitter;
  Random& random;
  std::unique_ptr<Particles::ParticleEffect> effect;
};

}  // namespace Plotvane
