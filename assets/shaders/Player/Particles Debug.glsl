// Draws particles as squares of a single color, for debugging.
#include "include/Common.glsl"

#ifdef FRAGMENT
void main() {
  result = vec4(vColor.rgb * vColor.a, vColor.a);
}
#endif
