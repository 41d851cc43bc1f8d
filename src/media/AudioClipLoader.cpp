#include "media/AudioClipLoader.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <filesystem>
#include <fstream>

#include "base/Log.h"

namespace Plotvane {
namespace {

bool IsUrl(const std::string& path) {
  return path.starts_with("http://") || path.starts_with("https://");
}

/// Files from the web are told apart by their names.
AudioFormat FormatOfUrl(const std::string& url) {
  std::string extension = std::filesystem::path(url.substr(0, url.find_first_of("?#"))).extension().string();
  std::ranges::transform(extension, extension.begin(), [](unsigned char c) { return std::tolower(c); });
  if (extension == ".wav") return AudioFormat::Wav;
  if (extension == ".aiff") return AudioFormat::Aiff;
  if (extension == ".mp3") return AudioFormat::Mp3;
  return AudioFormat::OggVorbis;
}

AudioClip::Pointer StreamFile(const std::string& path, const std::string& name, std::string& error) {
  std::array<std::uint8_t, 4> start{};
  std::ifstream file(path, std::ios::binary);
  if (!file.read(reinterpret_cast<char*>(start.data()), start.size())) {
    error = "the file cannot be read";
    return nullptr;
  }
  return AudioClip::Stream(path, AudioClipLoader::DetectFormat(start), name, error);
}

}  // namespace

AudioFormat AudioClipLoader::DetectFormat(ByteView file) {
  const std::string_view text = AsText(file);
  if (text.starts_with("OggS")) return AudioFormat::OggVorbis;
  if (text.starts_with("RIFF")) return AudioFormat::Wav;
  if (text.starts_with("FORM")) return AudioFormat::Aiff;
  return AudioFormat::Mp3;
}

void AudioClipLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string name = keyParts.front();
  const auto openBytes = [name, streamed = streamed](std::shared_ptr<Bytes> file,
                                                     AudioFormat format) -> Opener {
    return [=](std::string& error) {
      return streamed ? AudioClip::Stream(std::move(*file), format, name, error)
                      : AudioClip::Decode(std::move(*file), format, name, error);
    };
  };
  const auto fail = [name, onLoaded](const std::string& reason) {
    Log::Warning("No sound \"" + name + "\": " + reason);
    onLoaded();
  };

  const std::string path = media.provider.TryGetPath(name).value_or("");
  if (IsUrl(path)) {
    if (!media.http) return fail("no web access");
    media.http->Send({.url = path}, [=, this, alive = std::weak_ptr(alive)](HttpResponse response) {
      if (alive.expired()) return;
      if (!response.Succeeded()) return fail(response.error);
      Open(name, openBytes(std::make_shared<Bytes>(std::move(response.body)), FormatOfUrl(path)), onLoaded);
    });
  } else if (streamed && !path.empty()) {
    Open(
        name, [path, name](std::string& error) { return StreamFile(path, name, error); }, onLoaded);
  } else {
    media.provider.LoadData(name, [=, this, alive = std::weak_ptr(alive)](std::optional<Bytes> file) {
      if (alive.expired()) return;
      if (!file) return fail("there is no such file");
      const AudioFormat format = DetectFormat(*file);
      Open(name, openBytes(std::make_shared<Bytes>(std::move(*file)), format), onLoaded);
    });
  }
}

void AudioClipLoader::Open(const std::string& name, Opener open, std::function<void()> onLoaded) {
  struct Result {
    AudioClip::Pointer clip;
    std::string error;
  };
  const auto result = std::make_shared<Result>();
  media.workers.Run([result, open = std::move(open)] { result->clip = open(result->error); },
                    [this, alive = std::weak_ptr(alive), result, name, onLoaded = std::move(onLoaded)] {
                      if (alive.expired()) return;
                      if (!result->clip) Log::Warning("No sound \"" + name + "\": " + result->error);
                      value = result->clip;
                      onLoaded();
                    });
}

void AudioClipLoader::Release() {
  if (value) media.mixer.Silence(*value);
  value.reset();
}

}  // namespace Plotvane
