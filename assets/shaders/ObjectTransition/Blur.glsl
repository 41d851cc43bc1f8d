// Blurs an object while it fades. "_k": 1 for a sharp image, 0 for an invisible one.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;

#ifdef FRAGMENT
const int kSamples = 24;
// The largest radius of the blur, as a part of the image's height. The image has a margin of this size.
const float kMaxRadius = 0.05;

void main() {
  vec2 size = vec2(textureSize(_MainTex, 0));
  vec2 radius = kMaxRadius * (1.0 - _k) * vec2(size.y / size.x, 1.0);
  vec4 sum = vec4(0.0);
  // The samples form a spiral with the golden angle between them, which spreads them evenly.
  for (int i = 0; i < kSamples; ++i) {
    float angle = float(i) * 2.39996;
    sum += texture(_MainTex, vUv + radius * sqrt((float(i) + 0.5) / float(kSamples)) * vec2(cos(angle), sin(angle)));
  }
  result = sum / float(kSamples) * smoothstep(0.0, 0.7, _k);
}
#endif
