// Applies the color and the saturation of the material to an image.
#pragma keywords SATURATION
#pragma default _Color 1 1 1 1
#pragma default _Saturation 1

uniform vec4 _Color;
uniform float _Saturation;

#ifdef FRAGMENT
vec4 Tint(vec4 texel) {
#ifdef SATURATION
  texel.rgb = mix(vec3(dot(texel.rgb, vec3(0.299, 0.587, 0.114))), texel.rgb, _Saturation);
#endif
  return texel * _Color;
}
#endif
