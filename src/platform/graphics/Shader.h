#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/graphics/Material.h"

namespace Plotvane {

struct ShaderProgram;

/// A shader file. Each set of keywords makes a program of its own, compiled when it is first drawn.
class Shader {
 public:
  ~Shader();
  Shader(const Shader&) = delete;
  Shader& operator=(const Shader&) = delete;

  const std::string& Name() const { return name; }
  /// Whether the shader takes a texture of that name.
  bool HasTexture(PropertyId name) const;

 private:
  friend class Graphics;
  friend class Painter;

  Shader() = default;
  /// Null when the variant does not compile; the log then names file and line, once.
  const ShaderProgram* Program(const std::vector<PropertyId>& enabledKeywords) const;

  std::string name;
  std::vector<std::string> files;
  std::string source;
  std::vector<std::pair<PropertyId, std::string>> keywords;
  mutable std::map<unsigned, std::unique_ptr<ShaderProgram>> programs;
};

}  // namespace Plotvane
