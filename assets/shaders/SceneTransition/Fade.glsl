// Fades from the old image of the scene to a color, and from there to the new image. "_k" goes from 0 to 1.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;
uniform vec4 _Color;

#ifdef FRAGMENT
void main() {
  vec3 oldColor = texture(_MainTex, vUv).rgb;
  result = vec4(mix(oldColor, _Color.rgb, smoothstep(0.0, 0.5, _k)), 1.0) * (1.0 - smoothstep(0.5, 1.0, _k));
}
#endif
