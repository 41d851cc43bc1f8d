// The picture of an object appears along "_direction" behind a soft edge.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;
uniform vec4 _direction;

#ifdef FRAGMENT
const float kSoftness = 0.15;

void main() {
  float place = dot(vUv - 0.5, _direction.xy) + 0.5;
  result = texture(_MainTex, vUv) * clamp((_k * (1.0 + kSoftness) - place) / kSoftness, 0.0, 1.0);
}
#endif
