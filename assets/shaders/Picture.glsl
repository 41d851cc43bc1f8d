// A picture of the scene. Its colour is the material's; the vertex colour gives only alpha.
#include "include/Common.glsl"
#include "include/Tint.glsl"
#include "include/Blend.glsl"

uniform sampler2D _MainTex;

#ifdef FRAGMENT
void main() {
  vec4 picture = Tint(texture(_MainTex, vUv));
  picture.a *= vColor.a;
  result = vec4(BlendSource(picture.rgb, picture.a), picture.a);
}
#endif
