#ifdef FRAGMENT
// How much of the pixel at a point lies in a box with rounded corners around the origin. Above 0, `border`
// leaves only a rim of that width and `softness` fades the edge over that width.
float BoxCoverage(vec2 point, vec2 halfSize, float radius, float border, float softness) {
  radius = min(radius, min(halfSize.x, halfSize.y));
  vec2 corner = abs(point) - halfSize + radius;
  float distance = length(max(corner, 0.0)) + min(max(corner.x, corner.y), 0.0) - radius;
  if (border > 0.0) distance = abs(distance + border * 0.5) - border * 0.5;
  float pixel = max(length(dFdx(point)), 0.000001);
  return softness > 0.0 ? 1.0 - smoothstep(-softness, 0.0, distance) : clamp(0.5 - distance / pixel, 0.0, 1.0);
}
#endif
