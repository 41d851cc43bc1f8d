// How a particle is coloured. Give the result to the premultiplied blend state.
#include "include/Tint.glsl"

uniform sampler2D _MainTex;

#ifdef FRAGMENT
// `texel` is a place in the atlas, in pixels from its lower left corner.
// `covering` is 1 for a particle that hides what lies behind and 0 for one that adds light.
vec4 ParticleAt(vec2 texel, vec4 color, float covering) {
  vec4 seen = Tint(texture(_MainTex, texel / vec2(textureSize(_MainTex, 0))) * color);
  float alpha = clamp(seen.a, 0.0, 1.0);
  return vec4(seen.rgb * alpha, alpha * covering);
}
#endif
