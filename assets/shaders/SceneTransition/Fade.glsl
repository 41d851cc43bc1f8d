// The old picture of the scene sinks into a colour, out of which the new one rises.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;
uniform vec4 _Color;

#ifdef FRAGMENT
void main() {
  vec3 old = texture(_MainTex, vUv).rgb;
  result = vec4(mix(old, _Color.rgb, smoothstep(0.0, 0.5, _k)), 1.0) * (1.0 - smoothstep(0.5, 1.0, _k));
}
#endif
