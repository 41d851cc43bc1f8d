// A picture whose texture moves across it, over and over. "_Perspective" holds how long each edge looks:
// lower, left, upper, right; 1 for an edge that lies no farther away.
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
  // A plane that leans away from the nearer edge, or corner, and stays as it is there.
  vec2 nearer = 0.5 + 0.5 * (step(_Perspective.yx, vec2(0.999)) - step(_Perspective.wz, vec2(0.999)));
  vec2 away = mix(_Perspective.yx, _Perspective.wz, vUv) - 1.0;
  vec2 point = ((vUv - nearer) / max(1.0 + away.x + away.y, 0.001) + nearer) * _Scale.xy + _Offset.xy;
  // Textures of pictures end at their edges, so the repeating is done here. The steps across the screen are
  // those of the unwrapped point, else a line shows where it wraps.
  vec4 picture = Tint(textureGrad(_MainTex, fract(point), dFdx(point), dFdy(point))) * vColor;
  result = vec4(BlendSource(picture.rgb, picture.a), picture.a);
}
#endif
