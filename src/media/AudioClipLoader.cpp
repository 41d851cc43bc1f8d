#include "media/AudioClipLoader.h"

#include <filesystem>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

AudioFormat DetectFormatByExtension(const std::string& url) {
  const std::filesystem::path pathWithoutQuery(url.substr(0, url.find_first_of("?#")));
  const std::string extension = ToLower(pathWithoutQuery.extension().native());
  if (extension == ".wav") return AudioFormat::Wav;
  if (extension == ".aiff") return AudioFormat::Aiff;
  if (extension == ".mp3") return AudioFormat::Mp3;
  return AudioFormat::OggVorbis;
}

}  // namespace

/// A clip that is being loaded and opened on a worker thread. The main thread reads the result afterwards.
struct AudioClipLoader::PendingClip {
  const std::string name;
  const bool isStreamed;

  /// Null while the clip is loading, and after an error.
  AudioClip::Pointer clip;
  std::string error = "there is no such file";

  void Open(Bytes file, AudioFormat format) {
    clip = isStreamed ? AudioClip::CreateStreamed(std::move(file), format, name, error)
                      : AudioClip::Decode(std::move(file), format, name, error);
  }
};

AudioFormat AudioClipLoader::DetectFormat(ByteView file) {
  const std::string_view text = AsText(file);
  if (text.starts_with("OggS")) return AudioFormat::OggVorbis;
  if (text.starts_with("RIFF")) return AudioFormat::Wav;
  if (text.starts_with("FORM")) return AudioFormat::Aiff;
  return AudioFormat::Mp3;
}

/// Loads the sound file with the name `key[0]`. If that fails, `value` stays null.
void AudioClipLoader::Load(const ResourceKey& key, std::function<void()> onLoaded) {
  const std::string& name = key.front();
  const PendingClipPtr pending(new PendingClip{.name = name, .isStreamed = isStreamed});
  const Callback onFinished = WrapWithAliveCheck([this, pending, onLoaded = std::move(onLoaded)] {
    if (!pending->clip) Log::Warning("Unable to load sound \"" + pending->name + "\": " + pending->error);
    value = std::move(pending->clip);
    onLoaded();
  });

  const std::string path = media.provider.TryGetPath(name).value_or("");
  if (IsWebAddress(path) && media.http) return Download(media, pending, path, onFinished);
  LoadFromResourceProvider(media, pending, onFinished);
}

/// Downloads a sound file and opens it on a worker thread. Then calls `onFinished` on the main thread, even
/// after an error.
void AudioClipLoader::Download(Media& media, const PendingClipPtr& pending, const std::string& url,
                               const Callback& onFinished) {
  const auto onResponse = [&workers = media.workers, pending, url, onFinished](HttpResponse response) {
    if (!response.Succeeded()) {
      pending->error = response.error;
      return onFinished();
    }
    const auto file = std::make_shared<Bytes>(std::move(response.body));
    const auto open = [pending, url, file] { pending->Open(std::move(*file), DetectFormatByExtension(url)); };
    workers.Run(open, onFinished);
  };
  media.http->Send({.url = url}, onResponse);
}

/// Reads a sound file through the resource provider and opens it on a worker thread. Then calls `onFinished`
/// on the main thread, even after an error.
void AudioClipLoader::LoadFromResourceProvider(Media& media, const PendingClipPtr& pending,
                                               const Callback& onFinished) {
  // If `open` fails because the cached file is corrupt, `ProcessFile` downloads the file again and retries.
  const auto open = [pending](std::optional<Bytes> file) {
    if (!file) return false;
    const AudioFormat format = DetectFormat(*file);
    pending->Open(std::move(*file), format);
    return pending->clip != nullptr;
  };
  media.ProcessFile(media.provider, pending->name, open, onFinished);
}

void AudioClipLoader::Release() {
  if (value) media.mixer.RemoveClip(*value);
  value.reset();
}

}  // namespace Plotvane
