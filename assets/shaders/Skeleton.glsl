// The parts of a character. The vertex colour is what white becomes, `extra` what black becomes. The result is
// multiplied by its alpha.
#pragma keywords PREMULTIPLIED
#include "include/Common.glsl"
#include "include/Tint.glsl"

uniform sampler2D _MainTex;

#ifdef FRAGMENT
void main() {
  vec4 texel = texture(_MainTex, vUv);
#ifndef PREMULTIPLIED
  texel.rgb *= texel.a;
#endif
  texel.rgb = texel.rgb * vColor.rgb + (texel.a - texel.rgb) * vExtra.rgb;
  result = Tint(texel);
  result.rgb *= _Color.a * vColor.a;
  result.a *= vColor.a;
}
#endif
