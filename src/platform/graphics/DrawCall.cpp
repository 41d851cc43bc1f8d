#include "platform/graphics/DrawCall.h"

#include <cmath>
#include <utility>

#include "platform/graphics/Graphics.h"
#include "platform/graphics/ShaderProgram.h"

namespace Plotvane {

namespace {

GLenum FactorOf(BlendFactor factor) {
  switch (factor) {
    case BlendFactor::Zero:
      return GL_ZERO;
    case BlendFactor::One:
      return GL_ONE;
    case BlendFactor::DestinationColor:
      return GL_DST_COLOR;
    case BlendFactor::SourceColor:
      return GL_SRC_COLOR;
    case BlendFactor::OneMinusDestinationColor:
      return GL_ONE_MINUS_DST_COLOR;
    case BlendFactor::SourceAlpha:
      return GL_SRC_ALPHA;
    case BlendFactor::OneMinusSourceColor:
      return GL_ONE_MINUS_SRC_COLOR;
    case BlendFactor::DestinationAlpha:
      return GL_DST_ALPHA;
    case BlendFactor::OneMinusDestinationAlpha:
      return GL_ONE_MINUS_DST_ALPHA;
    case BlendFactor::OneMinusSourceAlpha:
      return GL_ONE_MINUS_SRC_ALPHA;
  }
  return GL_ONE;
}

GLenum OperationOf(BlendOperation operation) {
  constexpr GLenum operations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX};
  return operations[static_cast<std::size_t>(operation) % std::size(operations)];
}

void ApplyBlend(const BlendState& blend) {
  glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, blend.writesAlpha);
  if (blend == BlendState::Copy()) {
    glDisable(GL_BLEND);
    return;
  }
  glEnable(GL_BLEND);
  glBlendEquationSeparate(OperationOf(blend.operation), GL_FUNC_ADD);
  glBlendFuncSeparate(FactorOf(blend.source), FactorOf(blend.destination), GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
}

/// Whole pixels of the target that have their centre in the rectangle.
void ApplyClip(const Rect& clip) {
  const auto left = std::lround(clip.x), bottom = std::lround(clip.y);
  glScissor(static_cast<GLint>(left), static_cast<GLint>(bottom),
            static_cast<GLsizei>(std::lround(clip.Right()) - left),
            static_cast<GLsizei>(std::lround(clip.Top()) - bottom));
}

}  // namespace

void DrawCall::Run(Graphics& graphics, std::span<const Rect> parts) const {
  bool isReady = false;
  for (const Rect& part : parts) {
    const Rect touched = part.Intersect(bounds);
    if (touched.width <= 0 || touched.height <= 0) continue;
    if (!std::exchange(isReady, true)) Prepare(graphics);
    ApplyClip(part.Intersect(clip));
    if (program) {
      glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(indices.size()), GL_UNSIGNED_SHORT, nullptr);
    } else {
      glClear(GL_COLOR_BUFFER_BIT);
    }
  }
  if (isReady) glBindVertexArray(0);
}

void DrawCall::Prepare(Graphics& graphics) const {
  glBindFramebuffer(GL_FRAMEBUFFER, target->framebuffer);
  glEnable(GL_SCISSOR_TEST);
  if (!program) {
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glClearColor(color.r, color.g, color.b, color.a);
    return;
  }
  glViewport(0, 0, target->Width(), target->Height());
  ApplyBlend(material.blend);
  program->Use(material, texture, graphics.White(), graphics.valueBuffer);
  if (program->TransformsVertices()) program->SetTransform(transform);

  glBindVertexArray(graphics.vertexArray);
  glBindBuffer(GL_ARRAY_BUFFER, graphics.vertexBuffer);
  glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(vertices.size() * sizeof(Vertex)), vertices.data(),
               GL_STREAM_DRAW);
  glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(indices.size() * sizeof indices[0]),
               indices.data(), GL_STREAM_DRAW);
}

Rect DrawCall::PixelsOf(const Rect& place) const {
  const float width = static_cast<float>(target->Width()) / 2,
              height = static_cast<float>(target->Height()) / 2;
  return Affine{width, 0, 0, height, width, height}.Bounds(place).Intersect(clip);
}

}  // namespace Plotvane
