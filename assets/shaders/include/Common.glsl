// The usual way from a vertex to the fragments: positions arrive ready for the target. A shader that places
// its vertices itself takes these inputs and "uniform mat3 _Transform", and leaves this file out.
#ifdef VERTEX
#define PASSED out
#else
#define PASSED in
#endif

PASSED vec2 vUv;
PASSED vec4 vColor;
PASSED vec4 vExtra;
PASSED vec4 vExtra2;

#ifdef VERTEX
in vec2 position;
in vec2 uv;
in vec4 color;
in vec4 extra;
in vec4 extra2;

void main() {
  gl_Position = vec4(position, 0.0, 1.0);
  vUv = uv;
  vColor = color;
  vExtra = extra;
  vExtra2 = extra2;
}
#else
out vec4 result;
#endif
