// The picture of an object dissolves: the less of it is there ("_k"), the farther each point is spread.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform float _k;

#ifdef FRAGMENT
const int kSamples = 24;
// Of the height of the picture, which has that much room around the object.
const float kFarthest = 0.05;

void main() {
  float away = 1.0 - _k;
  vec2 size = vec2(textureSize(_MainTex, 0));
  vec2 reach = kFarthest * away * vec2(size.y / size.x, 1.0);
  vec4 sum = vec4(0.0);
  // Along a spiral, so that no two points lie in a line and the spots cover equal areas.
  for (int i = 0; i < kSamples; ++i) {
    float turn = float(i) * 2.39996;
    sum += texture(_MainTex, vUv + reach * sqrt((float(i) + 0.5) / float(kSamples)) * vec2(cos(turn), sin(turn)));
  }
  result = sum / float(kSamples) * smoothstep(0.0, 0.7, _k);
}
#endif
