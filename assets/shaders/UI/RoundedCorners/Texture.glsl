// Draws an image with rounded corners. "_Radius" has the same unit as "_Width" and "_Height".
#include "include/Common.glsl"
#include "include/Box.glsl"

uniform sampler2D _MainTex;
uniform float _Radius;
uniform float _Width;
uniform float _Height;

#ifdef FRAGMENT
void main() {
  vec2 size = vec2(_Width, _Height);
  result = texture(_MainTex, vUv) * vColor;
  result.a *= BoxCoverage((vUv - 0.5) * size, size * 0.5, _Radius, 0.0, 0.0);
}
#endif
