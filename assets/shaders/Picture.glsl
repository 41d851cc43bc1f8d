// A picture of the scene. Its colour is the material's; the vertex colour gives only alpha.
//
// With SEPARATE_ALPHA one half of the texture is the picture and the other one, in grey, how opaque that is:
// "_AlphaOffset" holds the size of a half, then the way from the picture to the other half, right and down.
#include "include/Common.glsl"
#include "include/Tint.glsl"
#include "include/Blend.glsl"
// With UNCHANGED the material has no colour: that costs least where pictures cover the screen.
#pragma keywords SEPARATE_ALPHA UNCHANGED

#ifdef UNCHANGED
uniform highp sampler2D _MainTex;
#else
uniform sampler2D _MainTex;
#endif
uniform vec4 _AlphaOffset;

#ifdef FRAGMENT
vec4 Texel() {
#ifdef SEPARATE_ALPHA
  // Half a texel stays free, else each half would shine into the edge of the other.
  vec2 edge = 0.5 / vec2(textureSize(_MainTex, 0));
  vec2 point = clamp(vUv * _AlphaOffset.xy, edge, _AlphaOffset.xy - edge) + vec2(0.0, 1.0 - _AlphaOffset.y);
  vec2 mask = point + _AlphaOffset.zw * vec2(1.0, -1.0);
  return vec4(texture(_MainTex, point).rgb, texture(_MainTex, mask).r);
#else
  return texture(_MainTex, vUv);
#endif
}

#ifdef UNCHANGED
void main() { result = texture(_MainTex, vUv); }
#else
void main() {
  vec4 picture = Tint(Texel());
  picture.a *= vColor.a;
  result = vec4(BlendSource(picture.rgb, picture.a), picture.a);
}
#endif
#endif
