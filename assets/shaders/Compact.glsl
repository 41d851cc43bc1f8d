// A copy into a target of few shades ("_Shades" for each colour). Noise smaller than a shade keeps soft colours
// from breaking up into stripes.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform vec4 _Shades;

#ifdef FRAGMENT
void main() {
  float noise = fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715))));
  vec4 color = texture(_MainTex, vUv);
  // What is wholly there or not at all stays so.
  result = clamp(color + (noise - 0.5) / _Shades * step(0.001, color) * step(color, vec4(0.999)), 0.0, 1.0);
}
#endif
