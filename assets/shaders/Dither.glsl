// Copies an image to a format with few bits per channel. Dithering: noise smaller than one step of the format
// keeps gradients from turning into visible bands. "_MaxChannelValues": the largest value of each channel,
// for example 31 for 5 bits.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform vec4 _MaxChannelValues;

#ifdef FRAGMENT
void main() {
  float noise = fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715))));
  vec4 color = texture(_MainTex, vUv);
  // Don't change 0 and 1: opaque pixels must stay opaque, and transparent ones transparent.
  vec4 dithering = (noise - 0.5) / _MaxChannelValues * step(0.001, color) * step(color, vec4(0.999));
  result = clamp(color + dithering, 0.0, 1.0);
}
#endif
