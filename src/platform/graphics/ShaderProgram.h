#pragma once

#include <string>
#include <vector>

#include <GLES3/gl3.h>

#include "platform/graphics/Shader.h"

namespace Plotvane {

/// A compiled variant of a shader, with the list of what it wants to be given.
class ShaderProgram {
 public:
  /// `message` receives what the compiler says when the text has errors; the program then draws nothing.
  ShaderProgram(const std::string& vertexText, const std::string& fragmentText,
                const std::vector<ShaderDefault>& defaults, std::string& message);
  ~ShaderProgram();
  ShaderProgram(const ShaderProgram&) = delete;
  ShaderProgram& operator=(const ShaderProgram&) = delete;

  bool IsUsable() const { return handle != 0; }
  /// Whether the shader places the vertices itself, by the matrix "_Transform".
  bool TransformsVertices() const { return transformLocation >= 0; }

  /// Makes it the current program, with the values of the material.
  void Use(const Material& material, const TexturePtr& mainTexture, const TexturePtr& white,
           GLuint valueBuffer) const;
  void SetTransform(const Affine& transform) const;

 private:
  struct Value {
    PropertyId name;
    GLenum type;
    GLint count;
    GLint location;  // -1 for members of the uniform block
    GLint offset;    // in the uniform block
    Vec4 initial;
  };

  void ListValues(const std::vector<ShaderDefault>& defaults);

  GLuint handle = 0;
  GLint transformLocation = -1;
  GLint blockSize = 0;
  std::vector<Value> values;
};

}  // namespace Plotvane
