#pragma once

#include <span>

#include "particles/Particle.h"
#include "platform/graphics/Graphics.h"
#include "platform/graphics/Painter.h"

namespace Plotvane::Particles {

/// The rotated rectangle in which a particle is drawn.
struct ParticleQuad {
  explicit ParticleQuad(const Particle&);

  /// Returns a rectangle that contains the quad at any rotation.
  Rect Bounds() const;

  Vec2 center;
  /// Half the width and height before the rotation by `angle`.
  Vec2 halfSize;
  float angle = 0;
  /// The area of the particle's image in the atlas.
  Rect atlasArea;
};

/// Draws the particles of an effect. The first particle is behind the others.
class ParticleRenderer {
 public:
  virtual ~ParticleRenderer() = default;

  /// `effectToWorld`: the transform from the effect's coordinates to those of the painter.
  virtual void DrawParticles(Painter&, const Affine& effectToWorld, std::span<const Particle>) = 0;
  /// Sets the tint and saturation of all particles for later calls of `DrawParticles`.
  void SetTint(const Color& color, float saturation);

 protected:
  ParticleRenderer(Graphics& graphics, const char* shader, TexturePtr atlas);

  Material material;
  const TexturePtr atlas;
};

/// Computes the vertices of the particles in the shader. This is the renderer that the application uses; the
/// others are for tests and benchmarks.
class ShaderParticleRenderer : public ParticleRenderer {
 public:
  ShaderParticleRenderer(Graphics& graphics, TexturePtr atlas);
  void DrawParticles(Painter&, const Affine& effectToWorld, std::span<const Particle>) override;

 private:
  void DrawBatch(Painter&, const Affine& effectToWorld, std::span<const Particle>);
};

/// Computes the vertices of the particles on the CPU, and updates its mesh with them for each draw call.
class MeshUpdateRenderer : public ParticleRenderer {
 public:
  MeshUpdateRenderer(Graphics& graphics, TexturePtr atlas);
  void DrawParticles(Painter&, const Affine& effectToWorld, std::span<const Particle>) override;

 private:
  Mesh mesh;
};

/// Draws each particle as a small square in its color, for debugging.
class DebugPointRenderer : public ParticleRenderer {
 public:
  explicit DebugPointRenderer(Graphics& graphics);
  void DrawParticles(Painter&, const Affine& effectToWorld, std::span<const Particle>) override;
};

}  // namespace Plotvane::Particles
