// Draws an image whose parts sway, for example a character who breathes. Each channel of "_HeightTex" says how
// far a pixel follows one of four offsets: red and green those in "_OffsetRG", blue and alpha those in
// "_OffsetBA". An offset of 1 is the whole width or height of the image. "_MainTexPart": the part of the image
// that "_MainTex" contains.
#include "include/Common.glsl"
#include "include/Tint.glsl"
#include "include/Blend.glsl"
#pragma default _MainTexPart 0 0 1 1

uniform sampler2D _MainTex;
uniform vec4 _MainTexPart;
uniform sampler2D _HeightTex;
uniform vec4 _OffsetRG;
uniform vec4 _OffsetBA;

#ifdef FRAGMENT
void main() {
  vec4 height = texture(_HeightTex, vUv);
  vec2 offset = height.r * _OffsetRG.xy + height.g * _OffsetRG.zw + height.b * _OffsetBA.xy + height.a * _OffsetBA.zw;
  vec4 color = Tint(texture(_MainTex, (vUv - offset - _MainTexPart.xy) / _MainTexPart.zw));
  color.a *= vColor.a;
  result = vec4(BlendSource(color.rgb, color.a), color.a);
}
#endif
