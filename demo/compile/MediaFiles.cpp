#include "MediaFiles.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "Value.h"
#include "media/AudioClipLoader.h"
#include "media/TextureLoader.h"
#include "platform/files/Files.h"
#include "platform/video/MediaStream.h"

namespace Plotvane::Compile {

Use UsualUse(const std::string& file) {
  const auto isEnd = [&](const char* ending) { return file.ends_with(ending); };
  return std::ranges::any_of(std::array{".webp", ".png", ".jpg"}, isEnd) ? Use::Picture : Use::Data;
}

void CheckMedia(const std::filesystem::path& path, const std::string& file, Use use) {
  if (use == Use::Data) return;
  const Bytes content = Files::Read(path).value_or(Bytes());
  std::string error;
  const auto fail = [&](const char* kind) {
    throw Mistake("\"" + file + "\" can't be read as a " + kind + (error.empty() ? "" : ": " + error));
  };
  const std::atomic<bool> cancelled = false;
  if (use == Use::Picture && !TextureLoader::Decode(content)) {
    error =
        "it has to be a whole PNG, JPEG or WebP that doesn't move, of at most 16384 pixels a side and 67 "
        "million in all";
    fail("picture");
  }
  if (use == Use::Sound && !AudioClip::Stream(content, AudioClipLoader::DetectFormat(content), file, error))
    fail("sound");
  if (use == Use::Film && !MediaStream::Open(path, MediaStream::Kind::Video, cancelled, error)) fail("video");
}

}  // namespace Plotvane::Compile
