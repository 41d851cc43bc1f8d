// Replaces the old image of the scene by the new one, first where the mask is dark and last where it is bright.
// "_Soft": the width of the soft edge between the two, as a range of brightness. "_k" goes from 0 to 1.
#include "include/Common.glsl"

uniform sampler2D _MainTex;
uniform sampler2D _MaskTex;
uniform float _Soft;
uniform float _k;

#ifdef FRAGMENT
void main() {
  float brightness = dot(texture(_MaskTex, vUv).rgb, vec3(0.299, 0.587, 0.114));
  // A hard edge would be jagged.
  float soft = max(_Soft, 0.01);
  float opacity = clamp((brightness + soft - _k * (1.0 + soft)) / soft, 0.0, 1.0);
  result = vec4(texture(_MainTex, vUv).rgb, 1.0) * opacity;
}
#endif
