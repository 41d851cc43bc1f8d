#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <GLES3/gl3.h>

#include "platform/graphics/Shader.h"

namespace Plotvane {

/// A compiled variant of a shader, with a list of its uniforms.
class ShaderProgram {
 public:
  /// If the source code has errors, `error` receives the compiler's message and the program isn't usable.
  ShaderProgram(const std::string& vertexSource, const std::string& fragmentSource,
                const std::vector<ShaderDefault>& defaults, std::string& error);
  ~ShaderProgram();
  ShaderProgram(const ShaderProgram&) = delete;
  ShaderProgram& operator=(const ShaderProgram&) = delete;

  bool IsUsable() const { return handle != 0; }
  /// Whether the shader transforms the vertices itself, with the matrix "_Transform". For other shaders,
  /// `Painter` transforms them.
  bool HasTransformUniform() const { return transformLocation >= 0; }

  /// Makes this the current program, and sets its uniforms from the properties of the material. Missing
  /// textures are replaced by `white`.
  void Use(const Material& material, const TexturePtr& mainTexture, const TexturePtr& white,
           GLuint uniformBuffer) const;
  void SetTransform(const Affine& transform) const;

 private:
  struct Uniform {
    PropertyId name;
    GLenum type;
    GLint arraySize;
    /// The location for `glUniform` functions; -1 for members of the uniform block.
    GLint location;
    /// Offset in the uniform block, in bytes.
    GLint blockOffset;
    Vec4 defaultValue;
  };
  using UniformBlock = std::vector<std::uint8_t>;

  void Link(GLuint vertexShader, GLuint fragmentShader, std::string& error);
  /// Stores the location of "_Transform" in `transformLocation`, and all other uniforms in `uniforms`.
  void CollectUniforms(const std::vector<ShaderDefault>& defaults);
  Uniform QueryUniform(GLuint index) const;
  void BindUniformBlock();
  static void BindTexture(const Uniform& sampler, const Texture& texture, GLint textureUnit);
  static void SetVectorArray(const Uniform& uniform, const std::vector<Vec4>& vectors, UniformBlock& block);
  static void SetVector(const Uniform& uniform, const Vec4& vector, UniformBlock& block);

  GLuint handle = 0;
  GLint transformLocation = -1;
  /// Size of the uniform block in bytes; 0 if the shader has none.
  GLint blockSize = 0;
  std::vector<Uniform> uniforms;
};

}  // namespace Plotvane
