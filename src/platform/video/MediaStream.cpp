#include "platform/video/MediaStream.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <thread>

#include "platform/video/VideoLibraries.h"

namespace Plotvane {
namespace {

/// Supported file formats. Playlists aren't included because they can refer to other files.
constexpr const char* SupportedContainers =
    "mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,ogg,mpegts,mpeg,flv,asf";
/// Maximum size of a video frame. Several frames must fit into memory at once.
constexpr std::int64_t MaxPixels = 4096 * 2304;

/// Maximum size of a single memory allocation by the FFmpeg libraries, in the whole process. Without it, a
/// corrupt file could declare tables that exhaust memory. Even the largest supported frames, and the tables
/// of a video of many hours, need only a fifth of this limit.
constexpr std::size_t MaxAllocationBytes = std::size_t{256} << 20;

/// Minimum duration of a frame, in seconds. Without it, a corrupt looping clip with zero-length frames would
/// loop forever within one update.
constexpr double MinFrameDuration = 0.001;

std::string ErrorText(int code) {
  char text[AV_ERROR_MAX_STRING_SIZE] = {};
  Av::av_strerror(code, text, sizeof text);
  return text;
}

/// FFmpeg calls this function repeatedly while it reads a file, and stops reading if the result is 1.
int IsReadingCanceled(void* isCanceled) {
  return static_cast<const std::atomic<bool>*>(isCanceled)->load() ? 1 : 0;
}

int VideoThreadCount() {
  constexpr int MaxThreads = 4;
  return std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, MaxThreads);
}

void ConfigureLibraries() {
  // By default, FFmpeg prints many lines for a corrupt file.
  Av::av_log_set_level(AV_LOG_QUIET);
  Av::av_max_alloc(MaxAllocationBytes);
}

}  // namespace

/// Opens the video or the audio of a file for decoding. Returns null and sets `error` if that fails.
std::unique_ptr<MediaStream> MediaStream::Open(const std::filesystem::path& file, Kind kind,
                                               const std::atomic<bool>& isCanceled, std::string& error) {
  error = Av::LoadLibraries();
  if (!error.empty()) return nullptr;
  static std::once_flag areLibrariesConfigured;
  std::call_once(areLibrariesConfigured, ConfigureLibraries);

  std::unique_ptr<MediaStream> stream(new MediaStream);
  error = stream->Open(file, kind, isCanceled);
  if (!error.empty()) return nullptr;
  return stream;
}

ErrorMessage MediaStream::Open(const std::filesystem::path& path, Kind kind,
                               const std::atomic<bool>& isCanceled) {
  const std::string error = OpenFile(path, isCanceled);
  return error.empty() ? OpenDecoder(kind) : error;
}

/// Opens the file and finds its streams. Returns an error message, or an empty string on success.
ErrorMessage MediaStream::OpenFile(const std::filesystem::path& path, const std::atomic<bool>& isCanceled) {
  // Only read regular files: a pipe, for example, could block forever.
  std::error_code ignored;
  if (!std::filesystem::is_regular_file(path, ignored)) return "there is no such file";

  file = Av::avformat_alloc_context();
  if (!file) return ErrorText(AVERROR(ENOMEM));
  file->interrupt_callback = {IsReadingCanceled, const_cast<std::atomic<bool>*>(&isCanceled)};
  AVDictionary* options = nullptr;
  Av::av_dict_set(&options, "protocol_whitelist", "file", 0);
  Av::av_dict_set(&options, "format_whitelist", SupportedContainers, 0);
  const std::string url = "file:" + path.native();
  const int openResult = Av::avformat_open_input(&file, url.c_str(), nullptr, &options);
  Av::av_dict_free(&options);
  if (openResult < 0) return ErrorText(openResult);

  const int findResult = Av::avformat_find_stream_info(file, nullptr);
  return findResult < 0 ? ErrorText(findResult) : "";
}

/// Selects the file's best stream of the given kind and opens its decoder. Returns an error message, or an
/// empty string on success.
ErrorMessage MediaStream::OpenDecoder(Kind kind) {
  const bool isVideo = kind == Kind::Video;
  const AVMediaType mediaType = isVideo ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO;
  const AVCodec* codec = nullptr;
  streamIndex = Av::av_find_best_stream(file, mediaType, /*wanted_stream_nb=*/-1, /*related_stream=*/-1,
                                        &codec, /*flags=*/0);
  if (streamIndex < 0 || !codec) return isVideo ? "no decodable video stream" : "no decodable audio stream";

  decoder = Av::avcodec_alloc_context3(codec);
  packet = Av::av_packet_alloc();
  frame = Av::av_frame_alloc();
  if (!decoder || !packet || !frame) return ErrorText(AVERROR(ENOMEM));

  const AVStream& stream = *file->streams[streamIndex];
  if (isVideo) {
    const std::int64_t pixelCount = std::int64_t{stream.codecpar->width} * stream.codecpar->height;
    if (pixelCount > MaxPixels) return "the resolution exceeds 4096 x 2304";
    DiscardOtherStreams();
    decoder->thread_count = VideoThreadCount();
  }
  decoder->pkt_timebase = stream.time_base;
  decoder->max_pixels = MaxPixels;
  int result = Av::avcodec_parameters_to_context(decoder, stream.codecpar);
  if (result >= 0) result = Av::avcodec_open2(decoder, codec, nullptr);
  return result < 0 ? ErrorText(result) : "";
}

/// Makes FFmpeg skip the packets of all other streams, which is faster than reading them. Don't use this for
/// audio: after the end of the audio stream, a single read would skip the rest of the file while the mixer is
/// waiting.
void MediaStream::DiscardOtherStreams() {
  for (unsigned i = 0; i < file->nb_streams; ++i) {
    if (static_cast<int>(i) != streamIndex) file->streams[i]->discard = AVDISCARD_ALL;
  }
}

MediaStream::~MediaStream() {
  Av::av_frame_free(&frame);
  Av::av_packet_free(&packet);
  Av::avcodec_free_context(&decoder);
  Av::avformat_close_input(&file);
}

const AVFrame* MediaStream::DecodeNextFrame() {
  const AVFrame* next = nullptr;
  while (!next && !hasEnded) next = TryDecodeNextFrame();
  return next;
}

/// Returns the next frame if the decoder has one ready. Otherwise passes the next packet of the file to the
/// decoder and returns null.
const AVFrame* MediaStream::TryDecodeNextFrame() {
  if (Av::avcodec_receive_frame(decoder, frame) == 0) {
    ReadFrameTiming();
    return frame;
  }
  hasEnded = hasReadAllPackets;
  if (!hasEnded) SendPacketToDecoder();
  return nullptr;
}

/// Passes the next packet of the file to the decoder, which may need several packets for a frame.
void MediaStream::SendPacketToDecoder() {
  if (Av::av_read_frame(file, packet) < 0) {
    hasReadAllPackets = true;
    // A null packet flushes the decoder: it then returns its buffered frames.
    Av::avcodec_send_packet(decoder, nullptr);
    return;
  }
  if (packet->stream_index == streamIndex) Av::avcodec_send_packet(decoder, packet);
  Av::av_packet_unref(packet);
}

/// Returns the first timestamp of the file, or 0 if the file doesn't specify it.
double MediaStream::FirstTimestampInSeconds() const {
  return file->start_time == AV_NOPTS_VALUE ? 0 : static_cast<double>(file->start_time) / AV_TIME_BASE;
}

/// Sets `frameTimestamp` and `frameDuration` for the current frame.
void MediaStream::ReadFrameTiming() {
  const AVStream& stream = *file->streams[streamIndex];
  const double secondsPerUnit = av_q2d(stream.time_base);
  const std::int64_t timestamp = frame->best_effort_timestamp;
  if (timestamp == AV_NOPTS_VALUE) {
    frameTimestamp += frameDuration;  // the end of the previous frame
  } else {
    frameTimestamp = static_cast<double>(timestamp) * secondsPerUnit - FirstTimestampInSeconds();
  }

  frameDuration = static_cast<double>(frame->pkt_duration) * secondsPerUnit;
  const bool isDurationUnknown = frameDuration < MinFrameDuration;
  if (isDurationUnknown && stream.avg_frame_rate.num > 0) frameDuration = 1 / av_q2d(stream.avg_frame_rate);
  frameDuration = std::max(frameDuration, MinFrameDuration);
}

/// Seeks to a keyframe, if possible one before the given time. Returns false if the file doesn't support
/// seeking.
bool MediaStream::Seek(double seconds) {
  hasReadAllPackets = false;
  hasEnded = false;
  frameTimestamp = 0;
  frameDuration = 0;
  Av::avcodec_flush_buffers(decoder);

  const double unitsPerSecond = 1 / av_q2d(file->streams[streamIndex]->time_base);
  const std::int64_t timestamp = std::llround((FirstTimestampInSeconds() + seconds) * unitsPerSecond);
  constexpr std::int64_t Earliest = INT64_MIN, Latest = INT64_MAX;
  int result = Av::avformat_seek_file(file, streamIndex, Earliest, timestamp, timestamp, /*flags=*/0);
  if (result >= 0) return true;
  // There is no keyframe before this time. Use a later one: the first keyframe may come shortly after the
  // start of the clip.
  result = Av::avformat_seek_file(file, streamIndex, Earliest, timestamp, Latest, /*flags=*/0);
  return result >= 0;
}

}  // namespace Plotvane
