#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/graphics/Image.h"
#include "platform/graphics/PictureShape.h"

namespace Plotvane {

enum class WrapMode { Repeat, Clamp };
enum class FilterMode { Bilinear, Nearest };

struct TextureOptions {
  std::string name;
  WrapMode wrap = WrapMode::Repeat;
  FilterMode filter = FilterMode::Bilinear;
};

/// A picture that can be drawn. `Graphics` makes them; the last owner frees it.
class Texture {
 public:
  virtual ~Texture();
  Texture(const Texture&) = delete;
  Texture& operator=(const Texture&) = delete;

  /// The size of the picture.
  int Width() const { return fullWidth > 0 ? fullWidth : width; }
  int Height() const { return fullHeight > 0 ? fullHeight : height; }
  /// It may be held in fewer pixels.
  int PixelWidth() const { return width; }
  /// As may be only a part of it, from 0 to 1: texture coordinates go from edge to edge of that.
  const Rect& Part() const { return part; }
  PixelFormat Format() const { return format; }
  /// Where something is to be seen in it, as far as known.
  const PictureShape& Shape() const { return shape; }
  /// Whether it belongs to the program and outlives every story.
  bool IsBuiltIn() const { return builtIn; }

  void SetWrap(WrapMode wrap);
  void SetFilter(FilterMode filter);

  /// Replaces the whole picture, as a video does every frame; the size and format may change. False, with
  /// a message in the log, when the device cannot take the picture: the old one stays.
  bool Update(const Image& image);
  /// Replaces a part of an uncompressed picture; `part` has the format of the texture.
  void UpdatePart(int x, int y, const Image& part);
  /// The same at a place that nobody has drawn from yet.
  void AddPart(int x, int y, const Image& part);

  /// Shows what the other texture holds, which is the same picture in other pixels, from now on.
  void TakePixels(Texture& other);

  /// A number that stands for the picture: it is another one when the picture may be another one.
  std::uint64_t Content() const { return content; }

  std::string name;
  /// What its pixels were taken from goes back with them.
  std::shared_ptr<const void> memory;

 protected:
  friend class FramePainter;
  friend class Graphics;
  friend class ShaderProgram;

  Texture() = default;
  static std::uint64_t NewContent();

  unsigned handle = 0;
  int width = 0;
  int height = 0;
  int fullWidth = 0;
  int fullHeight = 0;
  Rect part{0, 0, 1, 1};
  int maximumSize = 0;
  bool builtIn = false;
  bool hasLevels = false;
  /// Somebody else frees it.
  bool isWrapped = false;
  PixelFormat format = PixelFormat::RGBA8;
  WrapMode wrap = WrapMode::Repeat;
  FilterMode filter = FilterMode::Bilinear;
  PictureShape shape;
  std::uint64_t content = NewContent();

 private:
  void ApplySampling() const;
};

using TexturePtr = std::shared_ptr<Texture>;

/// A texture that can be drawn into.
class RenderTarget : public Texture {
 public:
  ~RenderTarget() override;

 private:
  friend class Graphics;
  friend struct DrawCall;

  RenderTarget() = default;

  unsigned framebuffer = 0;
};

using RenderTargetPtr = std::shared_ptr<RenderTarget>;

}  // namespace Plotvane
