// Zooms into the old image, which fades out and reveals the new one.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float progress;

#ifdef FRAGMENT
const int kSamples = 6;

void main() {
  float zoom = progress * progress;
  vec3 sum = vec3(0.0);
  for (int i = 0; i < kSamples; ++i) {
    // Motion blur: the average of several zoom levels.
    float visiblePart = mix(1.0, 0.2, zoom + 0.06 * progress * float(i) / float(kSamples));
    sum += texture(_MainTex, (vUv - 0.5) * visiblePart + 0.5).rgb;
  }
  result = vec4(sum / float(kSamples), 1.0) * (1.0 - smoothstep(0.35, 1.0, progress));
}
#endif
