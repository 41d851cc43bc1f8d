#pragma once

#include <span>

#include "particles/Particle.h"
#include "platform/graphics/Graphics.h"
#include "platform/graphics/Painter.h"

namespace Plotvane::Particles {

/// Where a particle is seen in its effect, and what of the atlas.
struct ParticleQuad {
  explicit ParticleQuad(const Particle&);

  Vec2 center;
  /// Before it is turned.
  Vec2 halfSize;
  float angle = 0;
  Rect frame;
};

/// Draws the particles of an effect, the first one rearmost. As long as an effect isn't updated, its
/// particles stay as they are and may be drawn again.
class ParticleRenderer {
 public:
  virtual ~ParticleRenderer() = default;

  /// `toWorld` maps the effect's space.
  virtual void Draw(Painter&, const Affine& toWorld, std::span<const Particle>) = 0;
  /// For everything that is drawn from now on.
  void SetTint(const Color& color, float saturation);

 protected:
  ParticleRenderer(Graphics& graphics, const char* shader, TexturePtr atlas);

  Material material;
  const TexturePtr atlas;
};

/// Lets the graphics device work out the places of the corners. This is what effects are drawn with.
class ShaderUniformRenderer : public ParticleRenderer {
 public:
  ShaderUniformRenderer(Graphics& graphics, TexturePtr atlas);
  void Draw(Painter&, const Affine& toWorld, std::span<const Particle>) override;
};

/// Works them out itself.
class MeshUpdateRenderer : public ParticleRenderer {
 public:
  MeshUpdateRenderer(Graphics& graphics, TexturePtr atlas);
  void Draw(Painter&, const Affine& toWorld, std::span<const Particle>) override;

 private:
  Mesh mesh;
};

/// Shows each particle as a small dot of its colour, to look at movements.
class DebugPointRenderer : public ParticleRenderer {
 public:
  explicit DebugPointRenderer(Graphics& graphics);
  void Draw(Painter&, const Affine& toWorld, std::span<const Particle>) override;
};

}  // namespace Plotvane::Particles
