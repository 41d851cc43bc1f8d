// Draws an image whose texture scrolls endlessly, tinted with the color of the material. Only the alpha of the
// vertex color is used.
//
// "_Perspective" makes the image look like a plane that leans backwards: the apparent length of the lower, left,
// upper and right edge. 1 is the full length; a more distant edge is shorter.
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
  // The point of the plane that is nearest to the viewer doesn't move.
  vec2 nearest = 0.5 + 0.5 * (step(_Perspective.yx, vec2(0.999)) - step(_Perspective.wz, vec2(0.999)));
  vec2 shortening = mix(_Perspective.yx, _Perspective.wz, vUv) - 1.0;
  vec2 point = ((vUv - nearest) / max(1.0 + shortening.x + shortening.y, 0.001) + nearest) * _Scale.xy + _Offset.xy;
  // `fract` repeats the texture, as its wrap mode is "clamp". The derivatives must be those of the unwrapped
  // point: otherwise, a line would be visible where it wraps.
  vec4 color = Tint(textureGrad(_MainTex, fract(point), dFdx(point), dFdy(point)));
  color.a *= vColor.a;
  result = vec4(BlendSource(color.rgb, color.a), color.a);
}
#endif
