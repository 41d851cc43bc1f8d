// A frame of a video. With SEPARATE_ALPHA one half of it is the picture and the other one, in grey, how opaque that
// is: "_AlphaOffset" holds the size of a half, then the way from the picture to the other half, right and down.
#include "include/Common.glsl"
#include "include/Tint.glsl"
#pragma keywords SEPARATE_ALPHA

uniform sampler2D _MainTex;
uniform vec4 _AlphaOffset;

#ifdef FRAGMENT
void main() {
#ifdef SEPARATE_ALPHA
  // Half a pixel stays free, else each half would shine into the edge of the other.
  vec2 edge = 0.5 / vec2(textureSize(_MainTex, 0));
  vec2 point = clamp(vUv * _AlphaOffset.xy, edge, _AlphaOffset.xy - edge) + vec2(0.0, 1.0 - _AlphaOffset.y);
  vec2 mask = point + _AlphaOffset.zw * vec2(1.0, -1.0);
  result = Tint(vec4(texture(_MainTex, point).rgb, texture(_MainTex, mask).r));
#else
  result = Tint(texture(_MainTex, vUv));
#endif
}
#endif
