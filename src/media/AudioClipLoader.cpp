#include "media/AudioClipLoader.h"

#include <array>
#include <filesystem>
#include <fstream>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

/// Files from the web are told apart by their names.
AudioFormat FormatOfUrl(const std::string& url) {
  const std::filesystem::path path(url.substr(0, url.find_first_of("?#")));
  const std::string extension = ToLower(path.extension().native());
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
  // Filled beside the main thread, taken over on it.
  struct Result {
    AudioClip::Pointer clip;
    std::string error = "there is no such file";
  };
  const auto result = std::make_shared<Result>();
  const auto open = [result, name, streamed = streamed](Bytes file, AudioFormat format) {
    result->clip = streamed ? AudioClip::Stream(std::move(file), format, name, result->error)
                            : AudioClip::Decode(std::move(file), format, name, result->error);
  };
  const auto finish = IfAlive([this, result, name, onLoaded = std::move(onLoaded)] {
    if (!result->clip) Log::Warning("No sound \"" + name + "\": " + result->error);
    value = std::move(result->clip);
    onLoaded();
  });

  const std::string path = media.provider.TryGetPath(name).value_or("");
  const bool isOnTheWeb = IsWebAddress(path);
  if (isOnTheWeb && media.http) {
    media.http->Send({.url = path},
                     [&workers = media.workers, open, finish, result, path](HttpResponse response) {
                       if (!response.Succeeded()) {
                         result->error = response.error;
                         return finish();
                       }
                       const auto file = std::make_shared<Bytes>(std::move(response.body));
                       workers.Run([=] { open(std::move(*file), FormatOfUrl(path)); }, finish);
                     });
    return;
  }
  const auto openBytes = [&media = media, name, open, result, finish] {
    const auto detectAndOpen = [open, result](std::optional<Bytes> file) {
      if (!file) return false;
      const AudioFormat format = DetectFormat(*file);
      open(std::move(*file), format);
      return result->clip != nullptr;
    };
    media.ProcessFile(media.provider, name, detectAndOpen, finish);
  };
  if (!streamed || path.empty() || isOnTheWeb) return openBytes();
  media.workers.Run([result, path, name] { result->clip = StreamFile(path, name, result->error); },
                    // A damaged copy can't be streamed, and may be had once more.
                    [result, finish, openBytes] { result->clip ? finish() : openBytes(); });
}

void AudioClipLoader::Release() {
  if (value) media.mixer.RemoveClip(*value);
  value.reset();
}

}  // namespace Plotvane
