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

/// A tenth of a second at the usual speed.
constexpr std::size_t PicturesAhead = 3;
/// By which sound may begin before the pictures for its decoder alone, in seconds.
constexpr double LongestLead = 0.02;

}  // namespace

ClipDecoder::ClipDecoder(Graphics& graphics, std::filesystem::path file, bool loop)
    : file(std::move(file)), loop(loop), graphics(graphics), thread([this] { Work(); }) {}

ClipDecoder::~ClipDecoder() {
  {
    std::lock_guard lock(mutex);
    closing = true;
  }
  changed.notify_all();
  thread.join();
}

bool ClipDecoder::IsPrepared() const {
  std::lock_guard lock(mutex);
  return prepared;
}

void ClipDecoder::WaitUntilPrepared() const {
  std::unique_lock lock(mutex);
  changed.wait(lock, [this] { return prepared; });
}

bool ClipDecoder::Take(double& time, bool wait, Image& shown) {
  std::unique_lock lock(mutex);
  bool isNew = false;
  while (true) {
    for (; !ready.empty() && ready.front().time <= time; ready.pop_front()) {
      std::swap(shown, ready.front().image);
      spare.push_back(std::move(ready.front().image));
      shownUntil = ready.front().end;
      isNew = true;
    }
    if (isNew) changed.notify_all();
    if (!ready.empty() || ended) return isNew;
    if (!wait) {
      time = std::min(time, shownUntil);
      return isNew;
    }
    changed.wait(lock, [this] { return !ready.empty() || ended; });
  }
}

void ClipDecoder::Restart() {
  std::lock_guard lock(mutex);
  for (Picture& picture : ready) spare.push_back(std::move(picture.image));
  ready.clear();
  shownUntil = 0;
  ended = false;
  restarted = true;
  changed.notify_all();
}

void ClipDecoder::Work() {
  const auto stream = Open();
  FrameConverter converter;
  std::unique_lock lock(mutex);
  while (stream) {
    changed.wait(lock, [this] { return closing || restarted || (!ended && ready.size() < PicturesAhead); });
    if (closing) return;
    const bool startAgain = std::exchange(restarted, false);
    Picture picture;
    if (!spare.empty()) {
      picture.image = std::move(spare.back());
      spare.pop_back();
    }
    lock.unlock();
    if (startAgain) {
      roundStart = roundEnd = 0;
      stream->Seek(0);
    }
    const bool decoded = Decode(*stream, converter, picture);
    // A new texture takes longer than a frame has.
    if (decoded && !prepared)
      texture = graphics.CreateTextureInBackground(picture.image, VideoTextureOptions).value_or(nullptr);
    lock.lock();
    if (restarted) continue;  // that was a picture of before
    ended = !decoded;
    if (decoded) ready.push_back(std::move(picture));
    if (!prepared && !decoded && error.empty()) error = "it has no picture that can be shown";
    prepared = true;
    changed.notify_all();
  }
  prepared = ended = true;
  changed.notify_all();
}

std::unique_ptr<MediaStream> ClipDecoder::Open() {
  auto pictures = MediaStream::Open(file, MediaStream::Kind::Video, closing, error);
  if (pictures) sound = ClipSound::Open(file, closing);
  return pictures;
}

bool ClipDecoder::Decode(MediaStream& stream, FrameConverter& converter, Picture& picture) {
  const AVFrame* frame = stream.Next();
  if (!frame && loop && roundEnd > roundStart) {
    if (sound) sound->SetLoopLength(roundEnd - roundStart);
    roundStart = roundEnd;
    frame = stream.Seek(0) ? stream.Next() : nullptr;
  }
  if (!frame || std::max(frame->width, frame->height) > graphics.MaximumTextureSize()) return false;
  // Each round begins with its first picture, whatever time that has in the file. The lead of the sound must
  // not make the rounds longer.
  const bool isFirst = roundEnd <= roundStart;
  if (isFirst) lead = stream.Time() < LongestLead ? stream.Time() : 0;
  picture.time = isFirst ? roundStart : roundStart + stream.Time() - lead;
  picture.end = picture.time + stream.Duration();
  roundEnd = std::max(roundEnd, picture.end);
  return converter.Convert(*frame, picture.image);
}

}  // namespace Plotvane
