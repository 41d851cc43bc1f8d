#include "platform/graphics/Painter.h"

#include <algorithm>
#include <cmath>

#include "platform/graphics/Graphics.h"
#include "platform/graphics/PixelFormatGl.h"
#include "platform/graphics/ShaderProgram.h"

namespace Plotvane {

namespace {

constexpr std::size_t MostVertices = 65536;  // of what a 16-bit index reaches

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

Painter::Painter(Graphics& graphics, RenderTargetPtr target, const Camera& camera)
    : graphics(graphics), outer(graphics.painter), target(std::move(target)) {
  // The outer painter's pictures may show what is drawn over now.
  if (outer) outer->Flush();
  graphics.painter = this;
  const auto width = static_cast<float>(this->target->Width());
  const auto height = static_cast<float>(this->target->Height());
  worldToClip = Affine{2 / width, 0, 0, 2 / height, -1, -1} *
                camera.WorldToScreen(this->target->Width(), this->target->Height());
  clips.push_back({0, 0, width, height});
}

Painter::~Painter() {
  Flush();
  graphics.painter = outer;
}

void Painter::Clear(const Color& color) {
  Flush();
  glBindFramebuffer(GL_FRAMEBUFFER, target->framebuffer);
  glEnable(GL_SCISSOR_TEST);
  ApplyClip(clips.back());
  glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  glClearColor(color.r, color.g, color.b, color.a);
  glClear(GL_COLOR_BUFFER_BIT);
}

void Painter::Begin(const Material& newMaterial, const TexturePtr& newTexture) {
  Flush();
  program = newMaterial.shader ? newMaterial.shader->Program(newMaterial.keywords) : nullptr;
  material = newMaterial;
  texture = newTexture;
  clip = clips.back();
}

void Painter::Draw(const Material& newMaterial, const TexturePtr& newTexture, const Affine& newTransform,
                   std::span<const Vertex> newVertices, std::span<const std::uint16_t> newIndices) {
  const bool joins = !vertices.empty() && texture == newTexture && clip == clips.back() &&
                     vertices.size() + newVertices.size() <= MostVertices && !program->TransformsVertices() &&
                     material == newMaterial;
  if (!joins) Begin(newMaterial, newTexture);
  if (!program) return;

  const auto first = static_cast<std::uint16_t>(vertices.size());
  transform = worldToClip * newTransform;
  vertices.insert(vertices.end(), newVertices.begin(), newVertices.end());
  if (!program->TransformsVertices()) {
    for (std::size_t i = first; i < vertices.size(); ++i) {
      vertices[i].position = transform.Apply(vertices[i].position);
    }
  }
  for (const std::uint16_t index : newIndices) indices.push_back(static_cast<std::uint16_t>(first + index));
}

void Painter::DrawQuad(const Material& newMaterial, const TexturePtr& newTexture, const Affine& newTransform,
                       const Rect& position, const Rect& uv, const Color& color) {
  Draw(newMaterial, newTexture, newTransform, QuadCorners(position, uv, color), QuadIndices);
}

namespace {

/// One axis of a picture: texture coordinates from `start` on over a length on screen.
struct Axis {
  float start, length;  // in the texture
  float place, extent;  // where it is shown

  float At(float coordinate) const { return place + (coordinate - start) / length * extent; }
  float Least() const { return std::min(start, start + length); }
  float Most() const { return std::max(start, start + length); }
};

/// Calls `add(from, to, copy)` for what is seen of a part along an axis, once for each copy of the texture.
void ForEachCopy(const Axis& axis, float from, float to, const auto& add) {
  for (float copy = std::floor(axis.Least()); copy < axis.Most(); ++copy) {
    const float first = std::max(from + copy, axis.Least()), last = std::min(to + copy, axis.Most());
    if (first < last) add(first, last, copy);
  }
}

}  // namespace

void Painter::DrawPicture(const Material& newMaterial, const TexturePtr& newTexture,
                          const Affine& newTransform, const Rect& position, const Rect& uv,
                          const Color& color, bool coversAll) {
  const Axis across{uv.x, uv.width, position.x, position.width};
  const Axis up{uv.y, uv.height, position.y, position.height};
  Mesh mesh;
  const auto add = [&](const std::vector<PictureShape::Part>& parts) {
    for (const PictureShape::Part& part : parts) {
      ForEachCopy(across, part.from.x, part.to.x, [&](float left, float right, float column) {
        ForEachCopy(up, part.from.y, part.to.y, [&](float bottom, float top, float row) {
          const auto first = static_cast<std::uint16_t>(mesh.vertices.size());
          for (const float v : {bottom, top}) {
            for (const float u : {left, right})
              mesh.vertices.push_back({{across.At(u), up.At(v)}, {u - column, v - row}, color});
          }
          for (const std::uint16_t index : QuadIndices)
            mesh.indices.push_back(static_cast<std::uint16_t>(first + index));
        });
      });
    }
  };
  const auto draw = [&](const Material& chosen) {
    if (!mesh.indices.empty()) Draw(chosen, newTexture, newTransform, mesh);
    mesh.vertices.clear();
    mesh.indices.clear();
  };
  const PictureShape& shape = newTexture->Shape();
  add(shape.opaque);
  if (coversAll && !shape.opaque.empty()) {
    Material solid = newMaterial;
    solid.blend = BlendState::Copy();
    draw(solid);
  }
  add(shape.translucent);
  draw(newMaterial);
}

void Painter::Fill(const Material& newMaterial, const TexturePtr& newTexture) {
  if (const std::optional<Affine> clipToWorld = worldToClip.Inverse()) {
    DrawQuad(newMaterial, newTexture, *clipToWorld, {-1, -1, 2, 2});
  }
}

void Painter::PushClip(const Affine& newTransform, const Rect& rect) {
  const auto width = static_cast<float>(target->Width()), height = static_cast<float>(target->Height());
  const Affine clipToPixels{width / 2, 0, 0, height / 2, width / 2, height / 2};
  clips.push_back(clips.back().Intersect((clipToPixels * worldToClip * newTransform).Bounds(rect)));
}

void Painter::PopClip() {
  if (clips.size() > 1) clips.pop_back();
}

void Painter::Flush() {
  if (vertices.empty()) return;
  glBindFramebuffer(GL_FRAMEBUFFER, target->framebuffer);
  glViewport(0, 0, target->Width(), target->Height());
  glEnable(GL_SCISSOR_TEST);
  ApplyClip(clip);
  ApplyBlend(material.blend);
  program->Use(material, texture, graphics.White(), graphics.valueBuffer);
  if (program->TransformsVertices()) program->SetTransform(transform);

  glBindVertexArray(graphics.vertexArray);
  glBindBuffer(GL_ARRAY_BUFFER, graphics.vertexBuffer);
  glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(vertices.size() * sizeof(Vertex)), vertices.data(),
               GL_STREAM_DRAW);
  glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(indices.size() * sizeof indices[0]),
               indices.data(), GL_STREAM_DRAW);
  glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(indices.size()), GL_UNSIGNED_SHORT, nullptr);
  glBindVertexArray(0);
  vertices.clear();
  indices.clear();
  ++drawCalls;
}

}  // namespace Plotvane
