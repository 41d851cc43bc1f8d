// Draws the parts of a character. The vertex color replaces white, `extra` replaces black. The result has
// premultiplied alpha. PREMULTIPLIED: the texture has it, too.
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
