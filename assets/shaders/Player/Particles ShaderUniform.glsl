// Draws many particles with one call. Each vertex reads the values of its particle from a uniform block.
// "extra.x": the index of the particle.
#include "include/Particle.glsl"

#ifdef VERTEX
#define VARYING out
#else
#define VARYING in
#endif
VARYING vec2 vTexel;
VARYING vec4 vColor;
VARYING float vOpacity;

#ifdef VERTEX
in vec2 position;
in vec2 uv;
in vec4 extra;

uniform mat3 _Transform;
layout(std140) uniform Particles {
  vec4 _BufferA[170];  // half the size, center
  vec4 _BufferB[170];  // size and lower left corner of the image in the atlas
  vec4 _BufferC[170];  // angle, opacity, color as red + 256 green + 65536 blue, alpha
};

void main() {
  int particle = int(extra.x);
  vec4 area = _BufferA[particle], frame = _BufferB[particle], style = _BufferC[particle];
  vec2 corner = position * area.xy, direction = vec2(cos(style.x), sin(style.x));
  vec2 rotated = vec2(corner.x * direction.x - corner.y * direction.y,
                      corner.x * direction.y + corner.y * direction.x);
  gl_Position = vec4((_Transform * vec3(area.zw + rotated, 1.0)).xy, 0.0, 1.0);
  vTexel = frame.zw + uv * frame.xy;
  vColor = vec4(mod(floor(style.z / vec3(1.0, 256.0, 65536.0)), 256.0) / 255.0, style.w);
  vOpacity = style.y;
}
#else
out vec4 result;

void main() {
  result = ParticleAt(vTexel, vColor, vOpacity);
}
#endif
