// Draws particles whose corners have their final positions. "extra.x": the opacity, see `ParticleAt`.
#include "include/Common.glsl"
#include "include/Particle.glsl"

#ifdef FRAGMENT
void main() {
  result = ParticleAt(vUv, vColor, vExtra.x);
}
#endif
