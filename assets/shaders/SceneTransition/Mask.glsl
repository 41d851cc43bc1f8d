// The old picture of the scene opens where the mask is dark first and where it is bright last. "_Soft" is how
// many shades are on their way at the same time, 1 for all of them.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform sampler2D _MaskTex;
uniform float _Soft;
uniform float _k;

#ifdef FRAGMENT
void main() {
  float shade = dot(texture(_MaskTex, vUv).rgb, vec3(0.299, 0.587, 0.114));
  // A hard edge would be jagged.
  float soft = max(_Soft, 0.01);
  float left = clamp((shade + soft - _k * (1.0 + soft)) / soft, 0.0, 1.0);
  result = vec4(texture(_MainTex, vUv).rgb, 1.0) * left;
}
#endif
