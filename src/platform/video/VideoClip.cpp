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
  if (decoder.Take(time, output.waitsForDecoder, picture)) {
    if (texture) {
      texture->Update(picture);
    } else {
      texture = output.graphics.CreateTexture(picture, VideoTextureOptions);
    }
  }
  if (playing && decoder.Sound()) decoder.Sound()->SyncTo(time);
}

}  // namespace Plotvane
