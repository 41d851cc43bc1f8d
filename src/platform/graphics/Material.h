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

/// The name of a shader value or keyword, hashed. Keep one in a constant where it is used every frame.
class PropertyId {
 public:
  constexpr PropertyId(const char* name) : PropertyId(std::string_view(name)) {}
  constexpr PropertyId(std::string_view name) {
    for (const char letter : name) hash = (hash ^ static_cast<unsigned char>(letter)) * 1099511628211ULL;
  }
  auto operator<=>(const PropertyId&) const = default;

 private:
  std::uint64_t hash = 14695981039346656037ULL;
};

/// The numbers are those that stories and scenes store.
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

/// How colour meets what is already there. Alpha always grows as for a plain picture, apart from colour, so
/// that a target keeps a usable alpha whatever the blend mode.
struct BlendState {
  BlendFactor source = BlendFactor::SourceAlpha;
  BlendFactor destination = BlendFactor::OneMinusSourceAlpha;
  BlendOperation operation = BlendOperation::Add;
  /// Off for the second pass of a picture that is drawn twice.
  bool writesAlpha = true;

  /// For pictures whose colour is already multiplied by their alpha, such as render targets.
  static constexpr BlendState Premultiplied() { return {.source = BlendFactor::One}; }
  /// Replaces colour and alpha.
  static constexpr BlendState Copy() {
    return {.source = BlendFactor::One, .destination = BlendFactor::Zero};
  }
  bool operator==(const BlendState&) const = default;
};

using MaterialValue = std::variant<float, int, Vec4, TexturePtr, std::vector<Vec4>>;

/// A shader with its blend state, keywords and named values. A plain value: copies are independent.
class Material {
 public:
  Material() = default;
  explicit Material(ShaderPtr shader, BlendState blend = {}) : shader(std::move(shader)), blend(blend) {}

  /// Values that the shader does not have are kept and do nothing.
  void Set(PropertyId name, MaterialValue value);
  void Set(PropertyId name, const Color& color) { Set(name, Vec4{color.r, color.g, color.b, color.a}); }
  /// Nothing when the value was never set.
  const MaterialValue* Find(PropertyId name) const;

  void SetKeyword(PropertyId name, bool enabled = true);

  bool operator==(const Material&) const = default;

  ShaderPtr shader;
  BlendState blend;

 private:
  friend class FramePainter;
  friend class Painter;

  std::vector<std::pair<PropertyId, MaterialValue>> values;
  std::vector<PropertyId> keywords;
};

}  // namespace Plotvane
