// Fades out the old image of the scene, which lies over the new one. "_k" goes from 0 to 1.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;

#ifdef FRAGMENT
void main() { result = vec4(texture(_MainTex, vUv).rgb, 1.0) * (1.0 - _k); }
#endif
