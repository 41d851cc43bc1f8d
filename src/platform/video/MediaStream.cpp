#include "platform/video/MediaStream.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "platform/video/VideoLibraries.h"

namespace Plotvane {
namespace {

/// Files that hold all they need. Play lists, which lead to other files, are not among them.
constexpr const char* Containers = "mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,ogg,mpegts,mpeg,flv,asf";
/// A few of the largest pictures have to fit into memory at once.
constexpr std::int64_t MostPixels = 4096 * 2304;

/// Bytes that the libraries may take at once, for whoever uses them in this program. The largest pictures
/// need a fifth of it, and so do the tables of a film of many hours; made-up tables could take all memory.
constexpr std::size_t LargestPiece = std::size_t{256} << 20;

/// No frame lasts less, else a damaged clip could have any number of rounds in a moment.
constexpr double Shortest = 0.001;

std::string Reason(int code) {
  char text[AV_ERROR_MAX_STRING_SIZE] = {};
  Av::av_strerror(code, text, sizeof text);
  return text;
}

}  // namespace

std::unique_ptr<MediaStream> MediaStream::Open(const std::filesystem::path& file, Kind kind,
                                               const std::atomic<bool>& cancelled, std::string& error) {
  if (!Av::Load().empty()) {
    error = Av::Load();
    return nullptr;
  }
  static std::once_flag prepared;
  std::call_once(prepared, [] {
    // Damaged files would fill the log with the decoder's own remarks.
    Av::av_log_set_level(AV_LOG_QUIET);
    Av::av_max_alloc(LargestPiece);
  });
  std::unique_ptr<MediaStream> stream(new MediaStream);
  error = stream->Open(file, kind, cancelled);
  return error.empty() ? std::move(stream) : nullptr;
}

std::string MediaStream::Open(const std::filesystem::path& path, Kind kind,
                              const std::atomic<bool>& cancelled) {
  // Anything else, such as a pipe, could keep its reader waiting for ever.
  std::error_code ignored;
  if (!std::filesystem::is_regular_file(path, ignored)) return "there is no such file";
  file = Av::avformat_alloc_context();
  if (!file) return Reason(AVERROR(ENOMEM));
  file->interrupt_callback = {
      [](void* flag) { return static_cast<const std::atomic<bool>*>(flag)->load() ? 1 : 0; },
      const_cast<std::atomic<bool>*>(&cancelled)};
  AVDictionary* options = nullptr;
  Av::av_dict_set(&options, "protocol_whitelist", "file", 0);
  Av::av_dict_set(&options, "format_whitelist", Containers, 0);
  int result = Av::avformat_open_input(&file, ("file:" + path.native()).c_str(), nullptr, &options);
  Av::av_dict_free(&options);
  if (result >= 0) result = Av::avformat_find_stream_info(file, nullptr);
  if (result < 0) return Reason(result);

  const AVCodec* codec = nullptr;
  const bool isVideo = kind == Kind::Video;
  index = Av::av_find_best_stream(file, isVideo ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
  if (index < 0 || !codec) return isVideo ? "it has no pictures that can be decoded" : "it is silent";
  for (unsigned i = 0; i < file->nb_streams; ++i) {
    if (static_cast<int>(i) != index) file->streams[i]->discard = AVDISCARD_ALL;
  }

  decoder = Av::avcodec_alloc_context3(codec);
  packet = Av::av_packet_alloc();
  frame = Av::av_frame_alloc();
  if (!decoder || !packet || !frame) return Reason(AVERROR(ENOMEM));
  const AVCodecParameters& parameters = *file->streams[index]->codecpar;
  if (isVideo && std::int64_t{parameters.width} * parameters.height > MostPixels)
    return "its pictures are larger than 4096 x 2304";
  result = Av::avcodec_parameters_to_context(decoder, &parameters);
  decoder->pkt_timebase = file->streams[index]->time_base;
  decoder->max_pixels = MostPixels;
  if (isVideo)
    decoder->thread_count = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, 4);
  if (result >= 0) result = Av::avcodec_open2(decoder, codec, nullptr);
  return result < 0 ? Reason(result) : "";
}

MediaStream::~MediaStream() {
  Av::av_frame_free(&frame);
  Av::av_packet_free(&packet);
  Av::avcodec_free_context(&decoder);
  Av::avformat_close_input(&file);
}

const AVFrame* MediaStream::Next() {
  while (true) {
    const int result = Av::avcodec_receive_frame(decoder, frame);
    if (result == 0) {
      ReadTime();
      return frame;
    }
    if (result == AVERROR_EOF || fileEnded) return nullptr;
    if (Av::av_read_frame(file, packet) < 0) {
      fileEnded = true;
      Av::avcodec_send_packet(decoder, nullptr);  // gives out what it still holds
      continue;
    }
    if (packet->stream_index == index) Av::avcodec_send_packet(decoder, packet);
    Av::av_packet_unref(packet);
  }
}

void MediaStream::ReadTime() {
  const AVStream& stream = *file->streams[index];
  const double unit = av_q2d(stream.time_base);
  const std::int64_t stamp = frame->best_effort_timestamp;
  const double start =
      file->start_time == AV_NOPTS_VALUE ? 0 : static_cast<double>(file->start_time) / AV_TIME_BASE;
  time = stamp == AV_NOPTS_VALUE ? time + duration : static_cast<double>(stamp) * unit - start;
  duration = static_cast<double>(frame->pkt_duration) * unit;
  if (duration < Shortest && stream.avg_frame_rate.num > 0) duration = 1 / av_q2d(stream.avg_frame_rate);
  duration = std::max(duration, Shortest);
}

bool MediaStream::Seek(double seconds) {
  const std::int64_t start = file->start_time == AV_NOPTS_VALUE ? 0 : file->start_time;
  const auto stamp = start + static_cast<std::int64_t>(seconds * AV_TIME_BASE);
  fileEnded = false;
  time = duration = 0;
  Av::avcodec_flush_buffers(decoder);
  // The first frame that can be decoded by itself may come a little later than the clip begins.
  return Av::avformat_seek_file(file, -1, INT64_MIN, stamp, stamp, 0) >= 0 ||
         Av::avformat_seek_file(file, -1, INT64_MIN, stamp, INT64_MAX, 0) >= 0;
}

}  // namespace Plotvane
