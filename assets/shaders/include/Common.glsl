// The default vertex shader: positions have already been transformed. A shader that transforms them itself
// declares these inputs and "uniform mat3 _Transform" instead of including this file.
#ifdef VERTEX
#define VARYING out
#else
#define VARYING in
#endif

VARYING vec2 vUv;
VARYING vec4 vColor;
VARYING vec4 vExtra;
VARYING vec4 vExtra2;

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
