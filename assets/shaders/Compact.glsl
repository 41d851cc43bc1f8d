// Copies an image to a format with few bits per channel. Dithering: noise smaller than one step of the format
// keeps gradients from turning into visible bands. "_Shades": the number of steps of each channel.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform vec4 _Shades;

#ifdef FRAGMENT
void main() {
  float noise = fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715))));
  vec4 color = texture(_MainTex, vUv);
  // Don't change 0 and 1: opaque pixels must stay opaque, and transparent ones transparent.
  result = clamp(color + (noise - 0.5) / _Shades * step(0.001, color) * step(color, vec4(0.999)), 0.0, 1.0);
}
#endif
