// The old picture of the scene grows transparent.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;

#ifdef FRAGMENT
void main() { result = vec4(texture(_MainTex, vUv).rgb, 1.0) * (1.0 - _k); }
#endif
