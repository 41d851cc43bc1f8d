// A picture whose parts sway. Each channel of "_HeightTex" tells how strongly a place follows one of four
// pushes: red and green those in "_OffsetRG", blue and alpha those in "_OffsetBA". A push of 1 moves a place by
// the whole width or height of the picture, of which "_MainTex" may hold only the part at "_MainTexPart".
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
  vec2 push = height.r * _OffsetRG.xy + height.g * _OffsetRG.zw + height.b * _OffsetBA.xy + height.a * _OffsetBA.zw;
  vec4 picture = Tint(texture(_MainTex, (vUv - push - _MainTexPart.xy) / _MainTexPart.zw));
  picture.a *= vColor.a;
  result = vec4(BlendSource(picture.rgb, picture.a), picture.a);
}
#endif
