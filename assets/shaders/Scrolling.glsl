// A picture whose texture moves across it, over and over. "_Perspective" holds how long each edge looks:
// lower, left, upper, right.
#include "include/Common.glsl"
#include "include/Tint.glsl"
#include "include/Blend.glsl"
#pragma default _Scale 1 1
#pragma default _Perspective 1 1 1 1

uniform sampler2D _MainTex;
uniform vec4 _Offset;
uniform vec4 _Scale;
uniform vec4 _Perspective;

#ifdef FRAGMENT
void main() {
  vec2 fromCenter = vUv - 0.5;
  vec2 edge = vec2(mix(_Perspective.x, _Perspective.z, vUv.y), mix(_Perspective.y, _Perspective.w, vUv.x));
  vec2 point = (fromCenter / max(edge, 0.001) + 0.5) * _Scale.xy + _Offset.xy;
  // Textures of pictures end at their edges, so the repeating is done here. The steps across the screen are
  // those of the unwrapped point, else a line shows where it wraps.
  vec4 picture = Tint(textureGrad(_MainTex, fract(point), dFdx(point), dFdy(point))) * vColor;
  result = vec4(BlendSource(picture.rgb, picture.a), picture.a);
}
#endif
