#include "platform/video/VideoClip.h"

#include "platform/video/ClipSound.h"

namespace Plotvane {

VideoClip::VideoClip(const Output& output, const std::filesystem::path& file, bool loop)
    : output(output), decoder(output.graphics, file, loop), source(output.mixer, false) {
  source.SetPaused(true);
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
  decoder.Restart();
  if (prepared && decoder.Sound()) decoder.Sound()->JumpTo(0);
}

void VideoClip::Update(double seconds) {
  if (!prepared) {
    if (output.waitsForDecoder) decoder.WaitUntilPrepared();
    if (!decoder.IsPrepared()) return;
    prepared = true;
    if (!Error().empty()) return;
    texture = decoder.Texture();
    source.SetClip(decoder.Sound());
    source.Play();
  } else if (playing) {
    time += seconds;
  }
  UpdateTexture();
  if (playing && decoder.Sound()) decoder.Sound()->SyncTo(time);
}

void VideoClip::UpdateTexture() {
  const bool hasChanged = decoder.UpdateImage(time, output.waitsForDecoder, image);
  if (!hasChanged) return;
  if (texture) {
    texture->Update(image);
  } else {
    texture = output.graphics.CreateTexture(image, VideoTextureOptions);
  }
}

}  // namespace Plotvane
