// The old picture is a page that rolls up from its lower right corner and is turned away.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float ratio;
uniform float progress;

#ifdef FRAGMENT
const float kPi = 3.14159265;
// Of the roll, in heights of the picture.
const float kRadius = 0.11;
// From the page that lies to the corner that is lifted.
const vec2 kLifted = vec2(0.8944, -0.4472);

// How far a point lies inside the page; negative outside.
float Inside(vec2 uv) {
  vec2 inner = min(uv, 1.0 - uv) * vec2(ratio, 1.0);
  return min(inner.x, inner.y);
}

void main() {
  vec2 shape = vec2(ratio, 1.0);
  float first = ratio * kLifted.x, last = kLifted.y;
  float axis = mix(first, last - 1.2 * kRadius, progress);
  float beyond = dot(vUv * shape, kLifted) - axis;
  float pixel = fwidth(vUv.y);
  // Shadows neither appear nor vanish suddenly.
  float strength = smoothstep(0.0, 0.08, progress) * (1.0 - smoothstep(0.85, 0.99, progress));

  // What lies on the table: the rest of the page, and the new picture in the shadow of the roll.
  vec4 under = beyond < 0.0 ? vec4(texture(_MainTex, vUv).rgb, 1.0)
                            : vec4(0.0, 0.0, 0.0, 0.45 * strength * exp(-max(beyond - kRadius, 0.0) * 9.0));

  float across = beyond / kRadius;
  if (across < 1.0) {
    float angle = asin(max(across, 0.0));
    // The lower half of the roll shows the front of the page, where the upper half has ended already.
    if (across > 0.0) {
      vec2 front = vUv + kLifted * (kRadius * angle - beyond) / shape;
      float there = clamp(Inside(front) / pixel + 0.5, 0.0, 1.0);
      under = mix(under, vec4(texture(_MainTex, front).rgb * (1.0 - 0.5 * across), 1.0), there);
    }
    // The upper half, and the page that lies on its face behind it.
    float length = across > 0.0 ? kRadius * (kPi - angle) : kRadius * kPi - beyond;
    vec2 back = vUv + kLifted * (length - beyond) / shape;
    float inside = Inside(back);
    float light = across > 0.0 ? mix(0.97, 0.62, across * across) : 0.97 - 0.1 * exp(beyond * 14.0);
    vec3 paper = mix(vec3(0.95, 0.93, 0.89), texture(_MainTex, back).rgb, 0.16) * light;
    under.rgb *= 1.0 - 0.4 * strength * exp(min(inside, 0.0) * 30.0);
    under = mix(under, vec4(paper, 1.0), clamp(inside / pixel + 0.5, 0.0, 1.0));
  }
  result = under;
}
#endif
