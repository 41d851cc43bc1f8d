// Like a drop that falls into water: a ring of waves spreads over the old image and leaves the new one behind.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform sampler2D _ToTexture;
uniform float ratio;
uniform float progress;

#ifdef FRAGMENT
// In heights of the image: width of the ring, wave length, and how far the waves shift the image.
const float kRing = 0.22, kWave = 0.075, kDepth = 0.025;

void main() {
  vec2 aspect = vec2(ratio, 1.0);
  vec2 point = (vUv - 0.5) * aspect;
  float distance = length(point);
  float farthest = length(aspect) * 0.5;
  // The distance inside the middle of the ring. The ring starts at the center and ends beyond the corners.
  float behind = mix(-kRing, farthest + kRing, progress) - distance;

  // Outside the ring nothing is distorted. The new image is drawn below this one.
  if (abs(behind) >= kRing) {
    result = behind < 0.0 ? vec4(texture(_MainTex, vUv).rgb, 1.0) : vec4(0.0);
    return;
  }

  float height = 1.0 - smoothstep(0.0, kRing, abs(behind));
  float slope = height * sin(behind / kWave * 6.28319) * (1.0 - 0.6 * progress);
  vec2 uv = vUv + point / max(distance, 0.001) * slope * kDepth / aspect;
  vec3 color = mix(texture(_MainTex, uv).rgb, texture(_ToTexture, uv).rgb, smoothstep(-0.02, 0.02, behind));
  result = vec4(color + 0.12 * slope, 1.0);
}
#endif
