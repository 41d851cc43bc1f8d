// Turns the old image like a page: it rolls up from the lower right corner and reveals the new image.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float ratio;
uniform float progress;

#ifdef FRAGMENT
const float kPi = 3.14159265;
// Radius of the roll, in heights of the image.
const float kRadius = 0.11;
// The direction from the flat part of the page to the lifted corner.
const vec2 kLifted = vec2(0.8944, -0.4472);

// The distance from a point of the page to its nearest edge; negative outside the page.
float DistanceToEdge(vec2 uv) {
  vec2 inner = min(uv, 1.0 - uv) * vec2(ratio, 1.0);
  return min(inner.x, inner.y);
}

void main() {
  vec2 shape = vec2(ratio, 1.0);
  float first = ratio * kLifted.x, last = kLifted.y;
  float axis = mix(first, last - 1.2 * kRadius, progress);
  float beyond = dot(vUv * shape, kLifted) - axis;
  float pixel = fwidth(vUv.y);
  // Fade the shadows in and out at the start and the end.
  float strength = smoothstep(0.0, 0.08, progress) * (1.0 - smoothstep(0.85, 0.99, progress));

  // Below the roll: the flat rest of the page, and the new image in the shadow of the roll.
  vec4 under = beyond < 0.0 ? vec4(texture(_MainTex, vUv).rgb, 1.0)
                            : vec4(0.0, 0.0, 0.0, 0.45 * strength * exp(-max(beyond - kRadius, 0.0) * 9.0));

  float across = beyond / kRadius;
  if (across < 1.0) {
    float angle = asin(max(across, 0.0));
    // The lower half of the roll shows the front of the page. It is visible where the upper half has ended.
    if (across > 0.0) {
      vec2 front = vUv + kLifted * (kRadius * angle - beyond) / shape;
      float there = clamp(DistanceToEdge(front) / pixel + 0.5, 0.0, 1.0);
      under = mix(under, vec4(texture(_MainTex, front).rgb * (1.0 - 0.5 * across), 1.0), there);
    }
    // The upper half of the roll, and the part of the page behind it that lies upside down, show the back.
    float length = across > 0.0 ? kRadius * (kPi - angle) : kRadius * kPi - beyond;
    vec2 back = vUv + kLifted * (length - beyond) / shape;
    float inside = DistanceToEdge(back);
    float light = across > 0.0 ? mix(0.97, 0.62, across * across) : 0.97 - 0.1 * exp(beyond * 14.0);
    vec3 paper = mix(vec3(0.95, 0.93, 0.89), texture(_MainTex, back).rgb, 0.16) * light;
    under.rgb *= 1.0 - 0.4 * strength * exp(min(inside, 0.0) * 30.0);
    under = mix(under, vec4(paper, 1.0), clamp(inside / pixel + 0.5, 0.0, 1.0));
  }
  result = under;
}
#endif
