// Everything that menus and texts are made of, so that a page needs few draw calls. A vertex says in
//   extra   the point from the middle of its box, and half the size of the box; 0 0 0 0 for no box
//   extra2  corner radius, width of the rim or 0 for a filled box, softness of the edge,
//           and what fills it: 0 the picture, 1 a glyph of the atlas, 2 the plain colour
// Without a graphics card each of these costs time for every pixel, wanted or not. So there are cheaper forms for
// what covers much: plain surfaces, plain rectangles, and glyphs alone.
#pragma keywords PLAIN RECTANGLE GLYPHS
#include "include/Common.glsl"
#include "include/Box.glsl"

uniform sampler2D _MainTex;
uniform sampler2D _AtlasTex;

#ifdef FRAGMENT
void main() {
  result = vColor;
#if defined(GLYPHS)
  result.a *= texture(_AtlasTex, vUv).a;
#elif !defined(PLAIN) && !defined(RECTANGLE)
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
