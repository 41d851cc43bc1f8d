// Draws an image of the scene, tinted with the color of the material. Only the alpha of the vertex color is used.
//
// SEPARATE_ALPHA: one half of the texture contains the colors, the other half the alpha as gray.
// "_AlphaOffset" contains the size of a half (xy) and the offset from the colors to the alpha (zw), to the right
// and down, as fractions of the texture.
// UNCHANGED: draws the texture as it is, which is the fastest way to cover the whole screen.
#include "include/Common.glsl"
#include "include/Tint.glsl"
#include "include/Blend.glsl"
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
  // Keep half a texel away from the edges: otherwise, interpolation would mix the two halves.
  vec2 edge = 0.5 / vec2(textureSize(_MainTex, 0));
  vec2 colorUv = clamp(vUv * _AlphaOffset.xy, edge, _AlphaOffset.xy - edge) + vec2(0.0, 1.0 - _AlphaOffset.y);
  vec2 alphaUv = colorUv + _AlphaOffset.zw * vec2(1.0, -1.0);
  return vec4(texture(_MainTex, colorUv).rgb, texture(_MainTex, alphaUv).r);
#else
  return texture(_MainTex, vUv);
#endif
}

#ifdef UNCHANGED
void main() { result = texture(_MainTex, vUv); }
#else
void main() {
  vec4 color = Tint(Texel());
  color.a *= vColor.a;
  result = vec4(BlendSource(color.rgb, color.a), color.a);
}
#endif
#endif
