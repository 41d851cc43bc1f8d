// The picture as it is, times the vertex colour.
#include "include/Common.glsl"

uniform sampler2D _MainTex;

#ifdef FRAGMENT
void main() { result = texture(_MainTex, vUv) * vColor; }
#endif
