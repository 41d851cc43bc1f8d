#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>

struct AVCodecContext;
struct AVFormatContext;
struct AVFrame;
struct AVPacket;

namespace Plotvane {

/// The pictures or the sound of a clip, decoded one frame after the other. Used by one thread at a time.
class MediaStream {
 public:
  enum class Kind { Video, Audio };

  /// Null, with the reason, when the file is no clip or has nothing of that kind. Once `cancelled` is true,
  /// whatever the stream is at ends soon; it must outlive the stream.
  static std::unique_ptr<MediaStream> Open(const std::filesystem::path& file, Kind kind,
                                           const std::atomic<bool>& cancelled, std::string& error);
  ~MediaStream();
  MediaStream(const MediaStream&) = delete;
  MediaStream& operator=(const MediaStream&) = delete;

  /// Lent until the next call; null at the end. What is damaged is left out.
  const AVFrame* Next();
  /// Seconds from the beginning of the clip at which that frame, the latest one, is due, and how long it
  /// lasts.
  double Time() const { return time; }
  double Duration() const { return duration; }

  /// Goes on with the frames that are due then, or with some that come before.
  bool Seek(double seconds);

 private:
  MediaStream() = default;
  std::string Open(const std::filesystem::path& file, Kind kind, const std::atomic<bool>& cancelled);
  void ReadTime();

  AVFormatContext* file = nullptr;
  AVCodecContext* decoder = nullptr;
  AVPacket* packet = nullptr;
  AVFrame* frame = nullptr;
  int index = 0;
  bool fileEnded = false;
  double time = 0, duration = 0;
};

}  // namespace Plotvane
