// Dots of plain colour.
#include "include/Common.glsl"

#ifdef FRAGMENT
void main() {
  result = vec4(vColor.rgb * vColor.a, vColor.a);
}
#endif
