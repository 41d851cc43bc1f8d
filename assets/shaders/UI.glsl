// Draws boxes, images and glyphs, so that a whole page needs only a few draw calls. Each vertex describes the
// box to which it belongs:
//   extra   xy: position relative to the center of the box
//           zw: half the size of the box; 0 without a box
//   extra2  x: corner radius
//           y: width of the border; 0 for a filled box
//           z: width of the soft edge
//           w: what fills the box: 0 = _MainTex, 1 = a glyph from _AtlasTex, 2 = the vertex color
// The keywords select variants that can draw less, but faster, which matters without a graphics card:
//   SURFACE    boxes with a color
//   RECTANGLE  boxes with a color, without round corners, border or soft edge
//   GLYPHS     glyphs
#pragma keywords SURFACE RECTANGLE GLYPHS
#include "include/Common.glsl"
#include "include/Box.glsl"

uniform sampler2D _MainTex;
uniform sampler2D _AtlasTex;

#ifdef FRAGMENT
void main() {
  result = vColor;
#if defined(GLYPHS)
  result.a *= texture(_AtlasTex, vUv).a;
#elif !defined(SURFACE) && !defined(RECTANGLE)
  if (vExtra2.w < 0.5) {
    result *= texture(_MainTex, vUv);
  } else if (vExtra2.w < 1.5) {
    result.a *= texture(_AtlasTex, vUv).a;
  }
#endif
#if !defined(RECTANGLE) && !defined(GLYPHS)
  if (vExtra.z > 0.0) result.a *= BoxCoverage(vExtra.xy, vExtra.zw, vExtra2.x, vExtra2.y, vExtra2.z);
#endif
}
#endif
