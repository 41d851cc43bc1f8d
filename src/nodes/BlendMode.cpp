#include "nodes/BlendMode.h"

namespace Plotvane::Scene2DNodes {

namespace {

BlendPasses PassesOf(BlendMode mode) {
  using enum BlendMode;
  using enum BlendFactor;
  using enum BlendOperation;
  switch (mode) {
    case Darken:
      return {{{"BLEND_DARKEN", {One, One, Minimum}}}};
    case Multiply:
      return {{{"BLEND_MULTIPLY", {DestinationColor, OneMinusSourceAlpha, Add}}}};
    case ColorBurn:
      return {{{"BLEND_COLOR_BURN", {One, OneMinusSourceColor, Add}}}, true};
    case LinearBurn:
      return {{{"BLEND_LINEAR_BURN", {One, One, Add}}}, true};
    case Lighten:
      return {{{"BLEND_LIGHTEN", {One, One, Maximum}}}};
    case Screen:
      return {{{"BLEND_MULTIPLY", {One, OneMinusSourceColor, Add}}}};
    case ColorDodge:
      return {{{"BLEND_COLOR_DODGE", {DestinationColor, Zero, Add}}}, true};
    case LinearDodge:
      return {{{"", {SourceAlpha, One, Add}}}, true};
    case Overlay:
      return {{{"BLEND_OVERLAY", {DestinationColor, DestinationColor, Add}},
               {"BLEND_OVERLAY2", {DestinationColor, Zero, Add}}}};
    case SoftLight:
      return {{{"BLEND_SOFT_LIGHT", {DestinationColor, DestinationColor, Add}},
               {"BLEND_SOFT_LIGHT2", {DestinationColor, Zero, Add}}}};
    case HardLight:
      return {{{"BLEND_HARD_LIGHT", {One, One, Add}}, {"BLEND_HARD_LIGHT2", {DestinationColor, Zero, Add}}}};
    case VividLight:
      return {{{"BLEND_VIVID_LIGHT", {DestinationColor, Zero, Add}},
               {"BLEND_VIVID_LIGHT2", {One, OneMinusSourceColor, Add}}},
              true};
    case LinearLight:
      return {{{"BLEND_LINEAR_LIGHT", {One, One, Add}}, {"BLEND_LINEAR_LIGHT2", {One, One, ReverseSubtract}}},
              true};
    case Normal:
      break;
  }
  return {{{"", {SourceAlpha, OneMinusSourceAlpha, Add}}}};
}

}  // namespace

BlendPasses BlendPasses::Of(BlendMode mode) {
  BlendPasses blending = PassesOf(mode);
  // Only a plain picture hides what lies behind it. The others colour that, which matters where an object is
  // drawn on its own: a glow there must not bring its dark surroundings along.
  for (Pass& pass : blending.passes) pass.blend.writesAlpha = mode == BlendMode::Normal;
  return blending;
}

}  // namespace Plotvane::Scene2DNodes
