#include "platform/video/ClipDecoder.h"

#include <algorithm>
#include <utility>

#include "platform/video/FrameConverter.h"
#include "platform/video/MediaStream.h"
#include "platform/video/VideoSound.h"

extern "C" {
#include <libavutil/frame.h>
}

namespace Plotvane {
namespace {

/// How many frames are decoded ahead of playback: a tenth of a second at 30 frames per second.
constexpr std::size_t MaxDecodedFrames = 3;
/// Limit for the offset that the encoder has added to the video timestamps, in seconds. Audio encoders add a
/// short silence at the start of the file, and the video is delayed by the same time to remain in sync.
constexpr double MaxTimestampOffset = 0.02;

/// Returns the offset, in seconds, that the encoder has added to all timestamps of the video. A first
/// timestamp of `MaxTimestampOffset` or more isn't such an offset: the clip's audio really starts before its
/// video.
double FindTimestampOffset(double firstTimestamp) {
  return firstTimestamp < MaxTimestampOffset ? firstTimestamp : 0;
}

}  // namespace

ClipDecoder::ClipDecoder(Graphics& graphics, std::filesystem::path file, bool loop)
    : file(std::move(file)), loop(loop), graphics(graphics), thread([this] { Run(); }) {}

ClipDecoder::~ClipDecoder() {
  Close();
}

void ClipDecoder::Cancel() {
  const std::lock_guard lock(mutex);
  isClosing = true;
  stateChanged.notify_all();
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
  stateChanged.wait(lock, [this] { return isPrepared; });
}

double ClipDecoder::ClampToDecodedTime(double playbackSeconds) const {
  const std::lock_guard lock(mutex);
  if (hasEnded) return playbackSeconds;
  const double latestEnd = decodedFrames.empty() ? shownUntil : decodedFrames.back().end;
  return std::min(playbackSeconds, latestEnd);
}

bool ClipDecoder::ReplaceFrameIfDue(double playbackSeconds, Image& frame) {
  const std::lock_guard lock(mutex);
  return PopLatestDueFrame(playbackSeconds, frame);
}

bool ClipDecoder::WaitForFrame(double playbackSeconds, Image& frame) {
  std::unique_lock lock(mutex);
  bool hasNewFrame = PopLatestDueFrame(playbackSeconds, frame);
  // Wait only while the queue is empty: a frame that is left in it isn't due yet, and neither are later ones.
  while (decodedFrames.empty() && !hasEnded) {
    stateChanged.wait(lock, [this] { return !decodedFrames.empty() || hasEnded; });
    if (PopLatestDueFrame(playbackSeconds, frame)) hasNewFrame = true;
  }
  return hasNewFrame;
}

/// Removes all frames that are due at `playbackSeconds` from the queue, and moves the latest of them to
/// `frame`. Returns false if none is due. The caller must hold `mutex`.
bool ClipDecoder::PopLatestDueFrame(double playbackSeconds, Image& frame) {
  bool hasNewFrame = false;
  while (!decodedFrames.empty() && decodedFrames.front().start <= playbackSeconds) {
    DecodedFrame& dueFrame = decodedFrames.front();
    reusableImages.push_back(std::move(frame));
    frame = std::move(dueFrame.image);
    shownUntil = dueFrame.end;
    decodedFrames.pop_front();
    hasNewFrame = true;
  }
  if (hasNewFrame) stateChanged.notify_all();
  return hasNewFrame;
}

void ClipDecoder::Restart() {
  const std::lock_guard lock(mutex);
  for (DecodedFrame& decoded : decodedFrames) reusableImages.push_back(std::move(decoded.image));
  decodedFrames.clear();
  shownUntil = 0;
  hasEnded = false;
  shouldRestart = true;
  stateChanged.notify_all();
}

// --- Functions that run on the decoder's thread

void ClipDecoder::Run() {
  const auto video = MediaStream::Open(file, MediaStream::Kind::Video, isClosing, error);
  if (video) {
    sound = VideoSound::Open(file, isClosing);
    DecodeUntilClosed(*video);
    return;
  }
  const std::lock_guard lock(mutex);
  isPrepared = hasEnded = true;
  stateChanged.notify_all();
}

/// Decodes the video a few frames ahead of playback. Looping clips start over automatically, see
/// `ReadNextFrame`. Other clips stop at their end until `Restart` is called.
void ClipDecoder::DecodeUntilClosed(MediaStream& stream) {
  FrameConverter converter;
  while (true) {
    WaitUntilFrameIsNeeded();
    if (isClosing) return;

    const bool isRestart = shouldRestart.exchange(false);
    if (isRestart) {
      loopStart = latestFrameEnd = 0;
      stream.Seek(0);
    }
    std::optional<DecodedFrame> decoded = DecodeNextFrame(stream, converter);
    if (decoded) {
      if (!isPrepared) CreateTexture(decoded->image);
      AddFrame(std::move(*decoded));
    } else {
      MarkAsEnded();
    }
  }
}

/// Waits until the queue has space for another frame, or until the decoder is closing.
void ClipDecoder::WaitUntilFrameIsNeeded() {
  std::unique_lock lock(mutex);
  const auto isFrameNeeded = [this] { return !hasEnded && decodedFrames.size() < MaxDecodedFrames; };
  stateChanged.wait(lock, [&] { return isClosing || isFrameNeeded(); });
}

/// Creates the texture with the first frame. Doing this on the main thread would block it for too long.
void ClipDecoder::CreateTexture(const Image& firstFrame) {
  // If the clip was restarted while its first frame was being decoded, the texture already exists. Don't
  // replace it: that would destroy it on this thread, which has no OpenGL context.
  if (texture) return;
  texture = graphics.CreateTextureInSharedContext(firstFrame, VideoTextureOptions).value_or(nullptr);
}

/// Adds a frame to the queue, unless the clip was restarted while the frame was being decoded.
void ClipDecoder::AddFrame(DecodedFrame decoded) {
  const std::lock_guard lock(mutex);
  if (shouldRestart) return;
  decodedFrames.push_back(std::move(decoded));
  isPrepared = true;
  stateChanged.notify_all();
}

/// Called when there is no further frame. Does nothing if the clip was restarted in the meantime.
void ClipDecoder::MarkAsEnded() {
  const std::lock_guard lock(mutex);
  if (shouldRestart) return;
  if (!isPrepared) error = "no video frame can be displayed";
  isPrepared = hasEnded = true;
  stateChanged.notify_all();
}

/// Returns an image that isn't needed any more, so that its memory can be reused. Returns an empty image if
/// there is none.
Image ClipDecoder::PopReusableImage() {
  const std::lock_guard lock(mutex);
  if (reusableImages.empty()) return {};
  Image image = std::move(reusableImages.back());
  reusableImages.pop_back();
  return image;
}

/// Decodes the next frame and computes when it is due. Returns nothing at the end of the clip, or if the
/// frame can't be shown.
std::optional<ClipDecoder::DecodedFrame> ClipDecoder::DecodeNextFrame(MediaStream& stream,
                                                                      FrameConverter& converter) {
  const AVFrame* const frame = ReadNextFrame(stream);
  if (!frame || std::max(frame->width, frame->height) > graphics.MaximumTextureSize()) return std::nullopt;

  DecodedFrame decoded{.image = PopReusableImage()};
  decoded.start = ToPlaybackTime(stream.FrameTimestampInSeconds());
  decoded.end = decoded.start + stream.FrameDurationInSeconds();
  latestFrameEnd = std::max(latestFrameEnd, decoded.end);
  if (!converter.Convert(*frame, decoded.image)) return std::nullopt;
  return decoded;
}

/// Converts the timestamp of the next frame to the playback time at which the frame is due: in seconds since
/// the first video frame, including previous loop iterations. The first frame of an iteration also sets
/// `timestampOffset`, which is needed for the following frames.
double ClipDecoder::ToPlaybackTime(double timestampInFile) {
  if (IsAtLoopStart()) {
    timestampOffset = FindTimestampOffset(timestampInFile);
    // If the clip's audio starts before its video, show the first frame from the start of the loop.
    return loopStart;
  }
  // Subtract the offset, so that a loop iteration isn't longer than the clip.
  return loopStart + timestampInFile - timestampOffset;
}

/// Returns the next frame of the file, or null at its end. A looping clip continues with the first frame
/// instead.
const AVFrame* ClipDecoder::ReadNextFrame(MediaStream& stream) {
  const AVFrame* const frame = stream.DecodeNextFrame();
  const bool canRepeat = loop && !IsAtLoopStart();
  if (frame || !canRepeat) return frame;
  if (sound) sound->SetLoopLength(latestFrameEnd - loopStart);
  loopStart = latestFrameEnd;
  return stream.Seek(0) ? stream.DecodeNextFrame() : nullptr;
}

}  // namespace Plotvane
