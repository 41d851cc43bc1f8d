#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Texture.h"

namespace Plotvane {

class Shader;
using ShaderPtr = std::shared_ptr<const Shader>;

/// The hashed name of a shader property or keyword. Store it in a constant if it's used every frame, so that
/// the name isn't hashed each time.
class PropertyId {
 public:
  constexpr PropertyId(const char* name) : PropertyId(std::string_view(name)) {}
  constexpr PropertyId(std::string_view name) {
    constexpr std::uint64_t FnvPrime = 1099511628211ULL;
    for (const char character : name) hash = (hash ^ static_cast<unsigned char>(character)) * FnvPrime;
  }
  auto operator<=>(const PropertyId&) const = default;

 private:
  /// FNV-1a hash, starting with the algorithm's offset basis.
  std::uint64_t hash = 14695981039346656037ULL;
};

/// Stories and scenes store these numbers, so they must not change.
enum class BlendFactor {
  Zero = 0,
  One = 1,
  DestinationColor = 2,
  SourceColor = 3,
  OneMinusDestinationColor = 4,
  SourceAlpha = 5,
  OneMinusSourceColor = 6,
  DestinationAlpha = 7,
  OneMinusDestinationAlpha = 8,
  OneMinusSourceAlpha = 10,
};

enum class BlendOperation { Add = 0, Subtract = 1, ReverseSubtract = 2, Minimum = 3, Maximum = 4 };

/// How drawn colors are blended with the colors of the render target. Alpha always uses normal alpha
/// blending, so that the target has a correct alpha channel with any blend mode.
struct BlendState {
  BlendFactor source = BlendFactor::SourceAlpha;
  BlendFactor destination = BlendFactor::OneMinusSourceAlpha;
  BlendOperation operation = BlendOperation::Add;
  /// Whether drawing also changes the alpha channel of the render target. False for blend modes that only
  /// change existing colors: these must not make a transparent render target opaque.
  bool writesAlpha = true;

  /// For images with premultiplied alpha, such as render targets.
  static constexpr BlendState Premultiplied() { return {.source = BlendFactor::One}; }
  /// Disables blending: replaces color and alpha.
  static constexpr BlendState Replace() {
    return {.source = BlendFactor::One, .destination = BlendFactor::Zero};
  }
  bool operator==(const BlendState&) const = default;
};

using MaterialValue = std::variant<float, int, Vec4, TexturePtr, std::vector<Vec4>>;

/// A shader with its blend state, keywords and properties. Copies are independent of each other.
class Material {
 public:
  Material() = default;
  explicit Material(ShaderPtr shader, BlendState blend = {}) : shader(std::move(shader)), blend(blend) {}

  /// A property that the shader doesn't have is stored, but has no effect.
  void Set(PropertyId name, MaterialValue value);
  void Set(PropertyId name, const Color& color) { Set(name, Vec4{color.r, color.g, color.b, color.a}); }
  /// Returns null if the property was never set.
  const MaterialValue* Find(PropertyId name) const;

  void SetKeyword(PropertyId name, bool enabled = true);
  /// Sets the color and saturation properties, which most image shaders support. A saturation of 1 has no
  /// effect.
  void SetTint(const Color& color, float saturation);
  bool HasKeywords() const { return !keywords.empty(); }

  bool operator==(const Material&) const = default;

  ShaderPtr shader;
  BlendState blend;

 private:
  friend class FramePainter;
  friend class Painter;

  // Both lists are sorted, so that the order in which properties were set doesn't affect comparisons.
  std::vector<std::pair<PropertyId, MaterialValue>> values;
  std::vector<PropertyId> keywords;
};

}  // namespace Plotvane
