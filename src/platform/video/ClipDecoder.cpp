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

/// How many frames are decoded ahead of playback: a tenth of a second at 30 frames per second.
constexpr std::size_t MaxDecodedFrames = 3;
/// In seconds. Audio encoders add a short silence at the start, which delays the first video frame by up to
/// this time. A longer delay is intentional.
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
  decodedFrames.clear();
  reusableImages.clear();
}

bool ClipDecoder::IsPrepared() const {
  const std::lock_guard lock(mutex);
  return isPrepared;
}

void ClipDecoder::WaitUntilPrepared() const {
  std::unique_lock lock(mutex);
  changed.wait(lock, [this] { return isPrepared; });
}

/// Replaces `image` if a new frame is due at `time`, and returns whether it did. If that frame isn't decoded
/// yet, waits for it if `waitForFrame` is true. Otherwise, sets `time` back to the end of the latest decoded
/// frame.
bool ClipDecoder::UpdateImage(double& time, bool waitForFrame, Image& image) {
  std::unique_lock lock(mutex);
  bool hasChanged = PopDueFrames(time, image);
  if (!waitForFrame) {
    const bool isTooSlow = decodedFrames.empty() && !hasEnded;
    if (isTooSlow) time = std::min(time, shownUntil);
    return hasChanged;
  }
  // Frames are decoded in order: if the queue contains one that isn't due yet, all due frames have been
  // shown.
  while (decodedFrames.empty() && !hasEnded) {
    changed.wait(lock, [this] { return !decodedFrames.empty() || hasEnded; });
    if (PopDueFrames(time, image)) hasChanged = true;
  }
  return hasChanged;
}

/// Removes all frames that are due at `time` from the queue, and moves the latest of them to `image`. Returns
/// false if none is due.
bool ClipDecoder::PopDueFrames(double time, Image& image) {
  bool hasChanged = false;
  while (!decodedFrames.empty() && decodedFrames.front().start <= time) {
    DecodedFrame& dueFrame = decodedFrames.front();
    std::swap(image, dueFrame.image);
    reusableImages.push_back(std::move(dueFrame.image));  // the previous image, after the swap
    shownUntil = dueFrame.end;
    decodedFrames.pop_front();
    hasChanged = true;
  }
  if (hasChanged) changed.notify_all();
  return hasChanged;
}

void ClipDecoder::Restart() {
  const std::lock_guard lock(mutex);
  for (DecodedFrame& decoded : decodedFrames) reusableImages.push_back(std::move(decoded.image));
  decodedFrames.clear();
  shownUntil = 0;
  hasEnded = false;
  shouldRestart = true;
  changed.notify_all();
}

// --- Functions that run on the decoder's thread

void ClipDecoder::Run() {
  if (const auto stream = OpenStreams()) {
    DecodeUntilClosed(*stream);
    return;
  }
  const std::lock_guard lock(mutex);
  isPrepared = hasEnded = true;
  changed.notify_all();
}

/// Opens the video and audio streams of the file. Returns the video stream, or null if there is none.
std::unique_ptr<MediaStream> ClipDecoder::OpenStreams() {
  auto video = MediaStream::Open(file, MediaStream::Kind::Video, isClosing, error);
  if (video) sound = ClipSound::Open(file, isClosing);
  return video;
}

/// Keeps a few decoded frames in the queue, so that playback doesn't have to wait.
void ClipDecoder::DecodeUntilClosed(MediaStream& stream) {
  FrameConverter converter;
  std::unique_lock lock(mutex);
  while (true) {
    changed.wait(lock, [this] {
      const bool needsFrame = !hasEnded && decodedFrames.size() < MaxDecodedFrames;
      return isClosing || shouldRestart || needsFrame;
    });
    if (isClosing) return;
    const bool isRestart = shouldRestart;
    shouldRestart = false;
    DecodedFrame decoded{.image = PopReusableImage()};

    // Decode without the lock, so that `UpdateImage` doesn't have to wait.
    lock.unlock();
    if (isRestart) {
      loopStart = loopEnd = 0;
      stream.Seek(0);
    }
    const bool isDecoded = DecodeNextFrame(stream, converter, decoded);
    // Creating a texture would block the main thread for too long, so do it here. After a restart, the
    // texture exists already. Replacing it would destroy it on this thread, which has no OpenGL context.
    const bool needsTexture = !isPrepared && !texture;
    if (isDecoded && needsTexture)
      texture = graphics.CreateTextureInBackground(decoded.image, VideoTextureOptions).value_or(nullptr);
    lock.lock();

    // If the clip was restarted in the meantime, discard this frame.
    if (shouldRestart) continue;
    if (isDecoded) decodedFrames.push_back(std::move(decoded));
    if (!isDecoded && !isPrepared && error.empty()) error = "it has no image that can be shown";
    hasEnded = !isDecoded;
    isPrepared = true;
    changed.notify_all();
  }
}

/// Returns an image that isn't needed any more, so that its memory can be reused. Returns an empty image if
/// there is none.
Image ClipDecoder::PopReusableImage() {
  if (reusableImages.empty()) return {};
  Image image = std::move(reusableImages.back());
  reusableImages.pop_back();
  return image;
}

/// Decodes the next frame and computes when it is due. Returns false at the end of the clip, or if the frame
/// can't be shown.
bool ClipDecoder::DecodeNextFrame(MediaStream& stream, FrameConverter& converter, DecodedFrame& decoded) {
  const AVFrame* const frame = ReadNextFrame(stream);
  if (!frame || std::max(frame->width, frame->height) > graphics.MaximumTextureSize()) return false;

  const bool isFirstInLoop = loopEnd <= loopStart;
  if (isFirstInLoop) {
    // Show the first frame immediately. A timestamp slightly above 0 is caused by the encoder: subtract this
    // delay from all timestamps, or each loop iteration would be longer. A much later timestamp means that
    // the file starts with audio only: keep the timestamps of the other frames.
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
const AVFrame* ClipDecoder::ReadNextFrame(MediaStream& stream) {
  const AVFrame* const frame = stream.Next();
  const bool hasFrames = loopEnd > loopStart;
  if (frame || !loop || !hasFrames) return frame;
  if (sound) sound->SetLoopLength(loopEnd - loopStart);
  loopStart = loopEnd;
  return stream.Seek(0) ? stream.Next() : nullptr;
}

}  // namespace Plotvane
