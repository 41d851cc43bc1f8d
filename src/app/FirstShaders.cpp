#include "app/FirstShaders.h"

#include <functional>

#include "nodes/BlendMode.h"
#include "platform/graphics/FirstDraw.h"
#include "scene/SceneSnapshot.h"
#include "skeletons/SkeletonMesh.h"
#include "ui/common/DynamicImage.h"

namespace Plotvane {
namespace {

TexturePtr MakePicture(Graphics& graphics, int width, int height) {
  const auto bytes = static_cast<std::size_t>(4 * width * height);
  return graphics.CreateTexture({.width = width, .height = height, .pixels = Bytes(bytes)},
                                {.wrap = WrapMode::Clamp});
}

/// Pictures of the scene. Some drivers make a shader of its own for sides that are powers of two.
void DrawPicture(Graphics& graphics, int width, int height) {
  DrawPictureUnseen(graphics, MakePicture(graphics, width, height));
}

/// A picture of the old place lies over the new one while that loads.
void DrawCover(Graphics& graphics) {
  DrawUnseen(graphics, Material(graphics.FindShader("Copy"), BlendState::Copy()),
             SceneSnapshot::Create(graphics, 5, 5, {.forceCompact = true}));
}

void DrawEffects(Graphics& graphics) {
  const TexturePtr picture = MakePicture(graphics, 5, 5);
  for (const auto mode : {Scene2DNodes::BlendMode::Screen, Scene2DNodes::BlendMode::Multiply}) {
    const Scene2DNodes::BlendPasses::Pass pass = Scene2DNodes::BlendPasses::Of(mode).passes.front();
    Material material(graphics.FindShader("Picture"), pass.blend);
    if (*pass.keyword) material.SetKeyword(pass.keyword);
    DrawUnseen(graphics, material, picture);
  }
  Material breathing(graphics.FindShader("Breathing"));
  breathing.Set("_HeightTex", MakePicture(graphics, 4, 4));
  DrawUnseen(graphics, breathing, picture);
  DrawUnseen(graphics,
             Material(graphics.FindShader("Player/Particles ShaderUniform"), BlendState::Premultiplied()),
             MakePicture(graphics, 4, 4));
}

void DrawCharacter(Graphics& graphics) {
  const Skeletons::Paints paints(graphics.FindShader("Skeleton"));
  for (const auto mode : {Skeletons::BlendMode::Normal, Skeletons::BlendMode::Additive}) {
    for (const int side : {4, 5})
      DrawUnseen(graphics, paints.Find(mode, false), MakePicture(graphics, side, side));
  }
}

}  // namespace

void DrawTextBoxOnce(Graphics& graphics) {
  const TexturePtr icon = DynamicImage::LoadPicture(graphics, "icons/hide.png");
  Material material(graphics.FindShader("UI"));
  material.Set("_AtlasTex", graphics.CreateTexture(
                                {.format = PixelFormat::Alpha8, .width = 4, .height = 4, .pixels = Bytes(16)},
                                {.wrap = WrapMode::Clamp}));
  DrawUnseen(graphics, material, icon);
  material.SetKeyword("GLYPHS");
  DrawUnseen(graphics, material, icon);
}

void FinishShaders(Graphics& graphics, Workers& workers) {
  // One by one, so that pictures on their way to the driver get their turn in between.
  const auto finish = [&](const std::function<void(Graphics&)>& draw) {
    workers.Run([&graphics, draw] { graphics.DrawAside(draw); }, [] {});
  };
  finish(DrawTextBoxOnce);
  finish(DrawCover);
  for (const auto& [width, height] : {std::pair{5, 5}, {5, 4}, {4, 5}})
    finish([width, height](Graphics& device) { DrawPicture(device, width, height); });
  finish(DrawCharacter);
  finish(DrawEffects);
}

}  // namespace Plotvane
