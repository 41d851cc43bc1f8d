// Many particles in one call: every corner looks up its particle, whose number is "extra.x".
#include "include/Particle.glsl"

#ifdef VERTEX
#define PASSED out
#else
#define PASSED in
#endif
PASSED vec2 vTexel;
PASSED vec4 vColor;
PASSED float vCovering;

#ifdef VERTEX
in vec2 position;
in vec2 uv;
in vec4 extra;

uniform mat3 _Transform;
layout(std140) uniform Particles {
  vec4 _BufferA[170];  // half size, centre
  vec4 _BufferB[170];  // size and corner of the atlas frame
  vec4 _BufferC[170];  // angle, covering, colour as red + 256 green + 65536 blue, alpha
};

void main() {
  int particle = int(extra.x);
  vec4 place = _BufferA[particle], frame = _BufferB[particle], look = _BufferC[particle];
  vec2 corner = position * place.xy, turn = vec2(cos(look.x), sin(look.x));
  vec2 turned = vec2(corner.x * turn.x - corner.y * turn.y, corner.x * turn.y + corner.y * turn.x);
  gl_Position = vec4((_Transform * vec3(place.zw + turned, 1.0)).xy, 0.0, 1.0);
  vTexel = frame.zw + uv * frame.xy;
  vColor = vec4(mod(floor(look.z / vec3(1.0, 256.0, 65536.0)), 256.0) / 255.0, look.w);
  vCovering = look.y;
}
#else
out vec4 result;

void main() {
  result = ParticleAt(vTexel, vColor, vCovering);
}
#endif
