#pragma once

#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/graphics/Material.h"

namespace Plotvane {

class ShaderProgram;

/// Default value of a shader property, for materials that don't set it.
struct ShaderDefault {
  PropertyId name;
  Vec4 value;
};

/// A shader in GLSL. Its file contains the vertex and the fragment shader, and may use these directives:
///
///   #pragma keywords SURFACE GLYPHS       keywords that materials can enable; then defined as macros
///   #pragma default _Color 1 1 1 1        default value of a property; 0 if not specified
///   #include "include/Common.glsl"        path within the shader folder
///   #ifdef VERTEX, #ifdef FRAGMENT        code for only one of the two shaders
///
/// Each combination of keywords is compiled on first use.
class Shader {
 public:
  /// Returns the content of an included file, or an empty string if it doesn't exist.
  using FileReader = std::function<std::string(const std::string& name)>;
  Shader(std::string fileName, const std::string& fileContent, const FileReader& readIncludedFile);
  ~Shader();
  Shader(const Shader&) = delete;
  Shader& operator=(const Shader&) = delete;

  bool HasTexture(PropertyId name) const;
  /// Returns the program for a combination of keywords, or null if it has errors. Errors are logged once.
  const ShaderProgram* GetProgram(const std::vector<PropertyId>& enabledKeywords) const;

 private:
  struct Keyword {
    PropertyId id;
    std::string name;
  };

  void AddFileToSource(std::string name, const std::string& content, const FileReader& readIncludedFile);
  void AddIncludedFileToSource(const std::string& name, const FileReader& readIncludedFile);
  void ParseDeclaration(const std::string& line);
  void ParsePragma(std::istream& tokens);
  void ParseUniform(const std::string& line);
  std::unique_ptr<ShaderProgram> Compile(unsigned keywordMask) const;
  std::string ReplaceFileIndicesWithNames(const std::string& compilerMessage) const;
  std::string ReplaceFileIndexWithName(std::string messageLine) const;

  /// The main file and all included ones. The compiler identifies them by their index.
  std::vector<std::string> files;
  std::string source;
  std::vector<Keyword> keywords;
  std::vector<ShaderDefault> defaults;
  std::vector<PropertyId> textures;
  /// Compiled programs by keyword mask, in which the bits of all enabled keywords are set.
  mutable std::map<unsigned, std::unique_ptr<ShaderProgram>> programs;
};

}  // namespace Plotvane
