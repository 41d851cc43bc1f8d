// Dots of plain colour.
#include "include/Common.glsl"

#ifdef FRAGMENT
void main() {
  result = vColor;
}
#endif
