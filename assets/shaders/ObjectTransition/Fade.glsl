// The whole picture of an object becomes more transparent; "_k" is how much of it is there.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;

#ifdef FRAGMENT
void main() { result = texture(_MainTex, vUv) * _k; }
#endif
