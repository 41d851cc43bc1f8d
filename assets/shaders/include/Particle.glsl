// Computes the color of a particle, with premultiplied alpha.
#include "include/Tint.glsl"

uniform sampler2D _MainTex;

#ifdef FRAGMENT
// `texel`: the position in the atlas, in pixels from the lower left corner.
// `opacity`: 1 for a particle that covers the background, 0 for one that adds its light to it.
vec4 ParticleAt(vec2 texel, vec4 color, float opacity) {
  vec4 tinted = Tint(texture(_MainTex, texel / vec2(textureSize(_MainTex, 0))) * color);
  float alpha = clamp(tinted.a, 0.0, 1.0);
  return vec4(tinted.rgb * alpha, alpha * opacity);
}
#endif
