#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>

#include "base/Result.h"

struct AVCodecContext;
struct AVFormatContext;
struct AVFrame;
struct AVPacket;

namespace Plotvane {

/// Reads and decodes either the video or the audio of a file, frame by frame. Not thread-safe.
class MediaStream {
 public:
  enum class Kind { Video, Audio };

  /// Returns null and sets `error` if the file can't be decoded or has no stream of this kind. The stream
  /// stops reading as soon as `isCanceled` becomes true. The flag must outlive the stream.
  static std::unique_ptr<MediaStream> Open(const std::filesystem::path& file, Kind kind,
                                           const std::atomic<bool>& isCanceled, std::string& error);
  ~MediaStream();
  MediaStream(const MediaStream&) = delete;
  MediaStream& operator=(const MediaStream&) = delete;

  /// Returns the next frame, which is valid until the next call, or null at the end. Skips corrupt frames.
  const AVFrame* DecodeNextFrame();
  /// Like `DecodeNextFrame`, but returns quickly: if the decoder has no frame ready, only passes the next
  /// packet of the file to it and returns null. Call it again until `HasEnded`.
  const AVFrame* TryDecodeNextFrame();
  bool HasEnded() const { return hasEnded; }
  /// When the latest frame is due, counted from the start of the clip.
  double FrameTimestampInSeconds() const { return frameTimestamp; }
  /// How long the latest frame is shown. Always positive.
  double FrameDurationInSeconds() const { return frameDuration; }

  /// Seeks to a keyframe, if possible one before the given time, because decoding can only start there.
  /// Returns false if the file doesn't support seeking.
  bool Seek(double seconds);

 private:
  MediaStream() = default;
  // `Open`, `OpenFile` and `OpenDecoder` return an error message, or an empty string on success.
  ErrorMessage Open(const std::filesystem::path& path, Kind kind, const std::atomic<bool>& isCanceled);
  ErrorMessage OpenFile(const std::filesystem::path& path, const std::atomic<bool>& isCanceled);
  ErrorMessage OpenDecoder(Kind kind);
  void DiscardOtherStreams();
  void SendPacketToDecoder();
  double FirstTimestampInSeconds() const;
  void ReadFrameTiming();

  AVFormatContext* file = nullptr;
  AVCodecContext* decoder = nullptr;
  AVPacket* packet = nullptr;
  AVFrame* frame = nullptr;
  int streamIndex = 0;
  /// Whether all packets of the file have been read. The decoder may still have frames buffered.
  bool hasReadAllPackets = false;
  /// Whether all frames have been returned.
  bool hasEnded = false;
  double frameTimestamp = 0, frameDuration = 0;
};

}  // namespace Plotvane
