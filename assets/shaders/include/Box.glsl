#ifdef FRAGMENT
// Returns which part of a pixel lies inside a box with rounded corners, from 0 to 1. The center of the box is at
// (0, 0). If `border` is above 0, only a border of that width counts as the box. If `softness` is above 0, the
// box fades out towards its edge over that distance.
float BoxCoverage(vec2 point, vec2 halfSize, float radius, float border, float softness) {
  radius = min(radius, min(halfSize.x, halfSize.y));
  // The signed distance to the edge: negative inside.
  vec2 corner = abs(point) - halfSize + radius;
  float distance = length(max(corner, 0.0)) + min(max(corner.x, corner.y), 0.0) - radius;
  if (border > 0.0) distance = abs(distance + border * 0.5) - border * 0.5;
  float pixel = max(length(dFdx(point)), 0.000001);
  return softness > 0.0 ? 1.0 - smoothstep(-softness, 0.0, distance) : clamp(0.5 - distance / pixel, 0.0, 1.0);
}
#endif
