#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/graphics/Material.h"

namespace Plotvane {

class ShaderProgram;

struct ShaderDefault {
  PropertyId name;
  Vec4 value;
};

/// A shader as written in its file:
///
///   #pragma keywords SATURATION BLEND_MULTIPLY     names that materials may switch on; seen as #define
///   #pragma default _Color 1 1 1 1                 what a value is until a material sets it; otherwise 0
///   #include "include/Common.glsl"                         from the shader folder
///   #ifdef VERTEX / #ifdef FRAGMENT                the text is compiled once for each
///
/// Each set of keywords makes a program of its own, compiled when it is first drawn.
class Shader {
 public:
  /// `read` gives the text of an included file, or nothing.
  using ReadFile = std::function<std::string(const std::string& name)>;
  Shader(std::string fileName, const std::string& text, const ReadFile& read);
  ~Shader();
  Shader(const Shader&) = delete;
  Shader& operator=(const Shader&) = delete;

  /// Whether it takes a texture of that name.
  bool HasTexture(PropertyId name) const;
  /// Null when the text has errors: the log then names file and line, once.
  const ShaderProgram* Program(const std::vector<PropertyId>& enabledKeywords) const;

 private:
  void AddText(std::size_t file, const std::string& text, const ReadFile& read);
  std::string WithPlaces(const std::string& compilerMessage) const;

  std::vector<std::string> files;
  std::string source;
  std::vector<std::pair<PropertyId, std::string>> keywords;
  std::vector<ShaderDefault> defaults;
  std::vector<PropertyId> textures;
  mutable std::map<unsigned, std::unique_ptr<ShaderProgram>> programs;
};

}  // namespace Plotvane
