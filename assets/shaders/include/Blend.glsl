// Blend modes that OpenGL doesn't have, such as "overlay". `BlendSource` returns the color that results in the
// blend mode, together with the blend state of the material. Several modes need values outside 0 to 1, and thus
// a render target in the format RGBA16F. Modes with a second keyword that ends with "2" draw the image twice.
// From the background D, the two passes compute:
//   overlay, soft light   D * (B + A * D)
//   hard, vivid light     B + A * D
#pragma keywords BLEND_DARKEN BLEND_MULTIPLY BLEND_COLOR_BURN BLEND_LINEAR_BURN BLEND_LIGHTEN BLEND_COLOR_DODGE
#pragma keywords BLEND_OVERLAY BLEND_OVERLAY2 BLEND_SOFT_LIGHT BLEND_SOFT_LIGHT2 BLEND_HARD_LIGHT BLEND_HARD_LIGHT2
#pragma keywords BLEND_VIVID_LIGHT BLEND_VIVID_LIGHT2 BLEND_LINEAR_LIGHT BLEND_LINEAR_LIGHT2

#ifdef FRAGMENT
const float kMinimum = 0.001;

vec3 AwayFromZero(vec3 value) {
  return mix(min(value, -kMinimum), max(value, kMinimum), greaterThanEqual(value, vec3(0.0)));
}

vec3 BlendSource(vec3 color, float alpha) {
#if defined(BLEND_DARKEN)
  return mix(vec3(1.0), color, alpha);
#elif defined(BLEND_MULTIPLY) || defined(BLEND_LIGHTEN)
  return color * alpha;
#elif defined(BLEND_COLOR_BURN)
  return alpha * (1.0 - 1.0 / max(color, kMinimum));
#elif defined(BLEND_LINEAR_BURN)
  return alpha * (color - 1.0);
#elif defined(BLEND_COLOR_DODGE)
  return mix(vec3(1.0), 1.0 / max(1.0 - color, kMinimum), alpha);
#elif defined(BLEND_LINEAR_LIGHT)
  return alpha * max(2.0 * color - 1.0, 0.0);
#elif defined(BLEND_LINEAR_LIGHT2)
  return alpha * max(1.0 - 2.0 * color, 0.0);

#elif defined(BLEND_OVERLAY) || defined(BLEND_OVERLAY2) || defined(BLEND_SOFT_LIGHT) || defined(BLEND_SOFT_LIGHT2)
  vec3 s = mix(vec3(0.5), color, alpha);
#if defined(BLEND_OVERLAY) || defined(BLEND_OVERLAY2)
  vec3 a = AwayFromZero(2.0 - 4.0 * s), b = 4.0 * s - 1.0;
#else
  vec3 a = AwayFromZero(1.0 - 2.0 * s), b = 2.0 * s;
#endif
#if defined(BLEND_OVERLAY) || defined(BLEND_SOFT_LIGHT)
  return b / a;
#else
  return a;
#endif

#elif defined(BLEND_HARD_LIGHT) || defined(BLEND_HARD_LIGHT2)
  vec3 bright = step(0.5, color);
  vec3 a = max(mix(vec3(1.0), mix(2.0 * color, 2.0 - 2.0 * color, bright), alpha), kMinimum);
#ifdef BLEND_HARD_LIGHT2
  return a;
#else
  return alpha * bright * (2.0 * color - 1.0) / a;
#endif

#elif defined(BLEND_VIVID_LIGHT) || defined(BLEND_VIVID_LIGHT2)
  vec3 bright = step(0.5, color);
  vec3 factor = 0.5 / max(mix(color, 1.0 - color, bright), kMinimum);
  vec3 b = alpha * (1.0 - bright) * (1.0 - factor);
#ifdef BLEND_VIVID_LIGHT2
  return b;
#else
  return mix(vec3(1.0), factor, alpha) / (1.0 - b);
#endif

#else
  return color;
#endif
}
#endif
