#include "platform/video/ClipDecoder.h"

#include <algorithm>
#include <utility>

#include "platform/video/ClipSound.h"
#include "platform/video/FrameConverter.h"
#include "platform/video/MediaStream.h"

extern "C" {
#include <libavutil/frame.h>
}

namespace Plotvane {
namespace {

/// Enough for a tenth of a second at 30 frames per second.
constexpr std::size_t MaxDecodedImages = 3;
/// In seconds. Sound encoders add a short silence at the start, so the sound may begin slightly before the
/// first image. A longer difference is intended.
constexpr double MaxEncoderDelay = 0.02;

}  // namespace

ClipDecoder::ClipDecoder(Graphics& graphics, std::filesystem::path file, bool loop)
    : file(std::move(file)), loop(loop), graphics(graphics), thread([this] { Run(); }) {}

ClipDecoder::~ClipDecoder() {
  Close();
}

void ClipDecoder::Cancel() {
  const std::lock_guard lock(mutex);
  isClosing = true;
  changed.notify_all();
}

void ClipDecoder::Close() {
  if (!thread.joinable()) return;
  Cancel();
  thread.join();
  decodedImages.clear();
  usedImages.clear();
}

bool ClipDecoder::IsPrepared() const {
  const std::lock_guard lock(mutex);
  return isPrepared;
}

void ClipDecoder::WaitUntilPrepared() const {
  std::unique_lock lock(mutex);
  changed.wait(lock, [this] { return isPrepared; });
}

/// Replaces `image` if another one is due at `time`, and returns whether it did. If that image isn't decoded
/// yet, either waits for it, or sets `time` back to the end of the last one.
bool ClipDecoder::UpdateImage(double& time, bool wait, Image& image) {
  std::unique_lock lock(mutex);
  bool hasChanged = ShowDueImages(time, image);
  if (!wait) {
    const bool isTooSlow = decodedImages.empty() && !hasEnded;
    if (isTooSlow) time = std::min(time, shownUntil);
    return hasChanged;
  }
  // The images are decoded in order. Once one is waiting that isn't due yet, all due images have been shown.
  while (decodedImages.empty() && !hasEnded) {
    changed.wait(lock, [this] { return !decodedImages.empty() || hasEnded; });
    if (ShowDueImages(time, image)) hasChanged = true;
  }
  return hasChanged;
}

/// Removes all images that are due at `time` from the queue, and moves the latest of them to `image`. Returns
/// false if none is due.
bool ClipDecoder::ShowDueImages(double time, Image& image) {
  bool hasChanged = false;
  while (!decodedImages.empty() && decodedImages.front().start <= time) {
    DecodedImage& due = decodedImages.front();
    std::swap(image, due.image);
    usedImages.push_back(std::move(due.image));  // the image that was shown before
    shownUntil = due.end;
    decodedImages.pop_front();
    hasChanged = true;
  }
  if (hasChanged) changed.notify_all();
  return hasChanged;
}

void ClipDecoder::Restart() {
  const std::lock_guard lock(mutex);
  for (DecodedImage& decoded : decodedImages) usedImages.push_back(std::move(decoded.image));
  decodedImages.clear();
  shownUntil = 0;
  hasEnded = false;
  shouldRestart = true;
  changed.notify_all();
}

// --- On the decoder's thread

void ClipDecoder::Run() {
  if (const auto stream = OpenStreams()) {
    DecodeUntilClosed(*stream);
    return;
  }
  const std::lock_guard lock(mutex);
  isPrepared = hasEnded = true;
  changed.notify_all();
}

/// Opens the video and its sound. Returns the stream of video frames, or null if there is none.
std::unique_ptr<MediaStream> ClipDecoder::OpenStreams() {
  auto images = MediaStream::Open(file, MediaStream::Kind::Video, isClosing, error);
  if (images) sound = ClipSound::Open(file, isClosing);
  return images;
}

/// Keeps a few decoded images ready, so that playback doesn't have to wait.
void ClipDecoder::DecodeUntilClosed(MediaStream& stream) {
  FrameConverter converter;
  std::unique_lock lock(mutex);
  while (true) {
    changed.wait(lock, [this] {
      const bool needsImage = !hasEnded && decodedImages.size() < MaxDecodedImages;
      return isClosing || shouldRestart || needsImage;
    });
    if (isClosing) return;
    const bool startsAgain = shouldRestart;
    shouldRestart = false;
    DecodedImage decoded{.image = ReuseImage()};

    // Decode without the lock, so that `UpdateImage` doesn't have to wait.
    lock.unlock();
    if (startsAgain) {
      loopStart = loopEnd = 0;
      stream.Seek(0);
    }
    const bool isDecoded = DecodeNext(stream, converter, decoded);
    // Creating a texture takes longer than a frame, so the first one is created here.
    if (isDecoded && !isPrepared)
      texture = graphics.CreateTextureInBackground(decoded.image, VideoTextureOptions).value_or(nullptr);
    lock.lock();

    // If the clip was restarted in the meantime, this image is outdated.
    if (shouldRestart) continue;
    if (isDecoded) decodedImages.push_back(std::move(decoded));
    if (!isDecoded && !isPrepared && error.empty()) error = "it has no image that can be shown";
    hasEnded = !isDecoded;
    isPrepared = true;
    changed.notify_all();
  }
}

/// Returns an image that isn't needed any more, so that its memory is used again.
Image ClipDecoder::ReuseImage() {
  if (usedImages.empty()) return {};
  Image image = std::move(usedImages.back());
  usedImages.pop_back();
  return image;
}

/// Decodes the next image and determines when it is due. Returns false at the end of the clip, or if the
/// image can't be shown.
bool ClipDecoder::DecodeNext(MediaStream& stream, FrameConverter& converter, DecodedImage& decoded) {
  const AVFrame* const frame = NextFrame(stream);
  if (!frame || std::max(frame->width, frame->height) > graphics.MaximumTextureSize()) return false;

  const bool isFirstOfLoop = loopEnd <= loopStart;
  if (isFirstOfLoop) {
    // Show the first image immediately. A time that is a little later than 0 is the encoder's delay: subtract
    // it from all times, or each repetition of a loop would be longer. With a much later time, the file
    // starts with sound alone: keep the times of the other images.
    encoderDelay = stream.Time() < MaxEncoderDelay ? stream.Time() : 0;
    decoded.start = loopStart;
  } else {
    decoded.start = loopStart + stream.Time() - encoderDelay;
  }
  decoded.end = decoded.start + stream.Duration();
  loopEnd = std::max(loopEnd, decoded.end);
  return converter.Convert(*frame, decoded.image);
}

/// Returns the next frame of the file, or null at its end. A looping clip continues with the first frame
/// instead.
const AVFrame* ClipDecoder::NextFrame(MediaStream& stream) {
  const AVFrame* const frame = stream.Next();
  const bool hasImages = loopEnd > loopStart;
  if (frame || !loop || !hasImages) return frame;
  if (sound) sound->SetLoopLength(loopEnd - loopStart);
  loopStart = loopEnd;
  return stream.Seek(0) ? stream.Next() : nullptr;
}

}  // namespace Plotvane
