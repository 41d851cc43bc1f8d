// Reveals an object in the direction "_direction", with a soft edge. "_k" goes from 0 to 1.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;
uniform vec4 _direction;

#ifdef FRAGMENT
const float kSoftness = 0.15;

void main() {
  float position = dot(vUv - 0.5, _direction.xy) + 0.5;
  result = texture(_MainTex, vUv) * clamp((_k * (1.0 + kSoftness) - position) / kSoftness, 0.0, 1.0);
}
#endif
