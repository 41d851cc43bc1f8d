// Particles whose corners stand in their places already; "extra.x" tells how much they cover.
#include "include/Common.glsl"
#include "include/Particle.glsl"

#ifdef FRAGMENT
void main() {
  result = ParticleAt(vUv, vColor, vExtra.x);
}
#endif
