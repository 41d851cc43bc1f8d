#include "MediaFiles.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <climits>

#include "Value.h"
#include "media/AudioClipLoader.h"
#include "media/TextureLoader.h"
#include "platform/files/Files.h"
#include "platform/video/MediaStream.h"

namespace Plotvane::Compile {
namespace {

/// Sounds and films consist of pieces that tell their lengths: whether one ends behind the file.
bool IsCutOff(ByteView file) {
  while (!file.empty()) {
    // The most significant byte comes first; what lies behind the end counts as 0.
    const auto number = [&](std::initializer_list<std::size_t> places) {
      std::uint64_t value = 0;
      for (const std::size_t at : places) value = value << 8 | (at < file.size() ? file[at] : 0);
      return value;
    };
    const auto hasName = [&](std::string_view name, std::size_t at) {
      return AsText(file.subspan(std::min(at, file.size()))).starts_with(name);
    };
    // Programs that don't know the length yet write the largest one, and others count the first 8 bytes in.
    if (hasName("RIFF", 0)) return number({7, 6, 5, 4}) > file.size() && number({7, 6}) < SHRT_MAX;
    const bool isOgg = hasName("OggS", 0);
    std::uint64_t length = number({0, 1, 2, 3});
    if (isOgg) {
      const std::uint64_t end = 27 + number({26});
      length = end;
      for (std::size_t at = 27; at < end; ++at) length += number({at});
    } else if (length == 1) {
      length = number({8, 9, 10, 11, 12, 13, 14, 15});
    }
    if (length > file.size()) return isOgg || hasName("mdat", 4);
    if (length < 8) return false;
    file = file.subspan(length);
  }
  return false;
}

}  // namespace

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
  if (use == Use::Film && !MediaStream::Open(path, MediaStream::Kind::Pictures, cancelled, error))
    fail("video");
  if (use != Use::Picture && IsCutOff(content))
    throw Mistake("\"" + file + "\" is cut off, its end is missing: copy or save it once more");
}

}  // namespace Plotvane::Compile
