#include "platform/video/VideoClip.h"

#include "platform/video/VideoSound.h"

namespace Plotvane {

VideoClip::VideoClip(const Output& output, const std::filesystem::path& file, bool loop)
    : output(output),
      decoder(std::make_shared<ClipDecoder>(output.graphics, file, loop)),
      source(output.mixer, /*usesMasterVolume=*/false) {
  source.SetPaused(true);
}

VideoClip::~VideoClip() {
  // Stop the audio before canceling the decoder: the fade-out may still have to decode samples.
  source.Stop();
  decoder->Cancel();
  // Closing the decoder and freeing the image would block the main thread for too long, so do both on a
  // worker. The second callback then destroys the decoder on the main thread, the only one that may delete
  // textures.
  output.workers.Run([decoder = decoder, image = std::move(image)] { decoder->Close(); },
                     [decoder = decoder] {});
}

void VideoClip::Play() {
  playing = true;
  source.SetPaused(false);
}

void VideoClip::Pause() {
  playing = false;
  source.SetPaused(true);
}

void VideoClip::Rewind() {
  time = 0;
  decoder->Restart();
  if (prepared && decoder->Sound()) decoder->Sound()->Seek(0);
}

/// Advances the clip and shows the video frame for its new time.
void VideoClip::Update(double seconds) {
  if (!prepared) {
    const bool canPlay = TryFinishLoading();
    if (!canPlay) return;
  } else if (playing) {
    time += seconds;
  }
  UpdateTexture();
  if (playing && decoder->Sound()) decoder->Sound()->SyncTo(time);
}

/// Gets the texture and the audio from the decoder. Returns false if the decoder hasn't opened the file yet,
/// or if that has failed.
bool VideoClip::TryFinishLoading() {
  if (output.waitsForDecoder) decoder->WaitUntilPrepared();
  prepared = decoder->IsPrepared();
  if (!prepared || !Error().empty()) return false;
  texture = decoder->Texture();
  source.SetClip(decoder->Sound());
  source.Play();
  return true;
}

/// Uploads the video frame for the current time to the texture.
void VideoClip::UpdateTexture() {
  // If decoding is too slow, let the clip fall behind instead of skipping frames.
  if (!output.waitsForDecoder) time = decoder->ClampToDecodedTime(time);
  const bool hasChanged =
      output.waitsForDecoder ? decoder->WaitForFrame(time, image) : decoder->ReplaceFrameIfDue(time, image);
  if (!hasChanged) return;
  if (texture) {
    texture->ReplaceImage(image);
  } else {
    texture = output.graphics.CreateTexture(image, VideoTextureOptions);
  }
}

}  // namespace Plotvane
