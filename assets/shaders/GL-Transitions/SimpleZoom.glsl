// The eye dives into the old picture, which rushes past and gives way to the new one.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float progress;

#ifdef FRAGMENT
const int kSamples = 6;

void main() {
  float way = progress * progress;
  vec3 sum = vec3(0.0);
  for (int i = 0; i < kSamples; ++i) {
    // What moves fast leaves a trail.
    float nearness = mix(1.0, 0.2, way + 0.06 * progress * float(i) / float(kSamples));
    sum += texture(_MainTex, (vUv - 0.5) * nearness + 0.5).rgb;
  }
  result = vec4(sum / float(kSamples), 1.0) * (1.0 - smoothstep(0.35, 1.0, progress));
}
#endif
