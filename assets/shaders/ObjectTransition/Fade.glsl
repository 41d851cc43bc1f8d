// Fades an object. "_k": its opacity.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;

#ifdef FRAGMENT
void main() { result = texture(_MainTex, vUv) * _k; }
#endif
