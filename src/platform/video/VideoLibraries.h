#pragma once

#include <string>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

/// The FFmpeg functions that decode clips, each with the name of its library. The libraries are loaded with
/// the first clip. Linking them would slow down every start of the application, because they have about
/// eighty dependencies.
#define PLOTVANE_VIDEO_LIBRARIES(FUNCTION)         \
  FUNCTION(avutil, av_channel_layout_compare)      \
  FUNCTION(avutil, av_channel_layout_copy)         \
  FUNCTION(avutil, av_channel_layout_uninit)       \
  FUNCTION(avutil, av_dict_free)                   \
  FUNCTION(avutil, av_dict_set)                    \
  FUNCTION(avutil, av_frame_alloc)                 \
  FUNCTION(avutil, av_frame_free)                  \
  FUNCTION(avutil, av_log_set_level)               \
  FUNCTION(avutil, av_max_alloc)                   \
  FUNCTION(avutil, av_strerror)                    \
  FUNCTION(avcodec, av_packet_alloc)               \
  FUNCTION(avcodec, av_packet_free)                \
  FUNCTION(avcodec, av_packet_unref)               \
  FUNCTION(avcodec, avcodec_alloc_context3)        \
  FUNCTION(avcodec, avcodec_flush_buffers)         \
  FUNCTION(avcodec, avcodec_free_context)          \
  FUNCTION(avcodec, avcodec_open2)                 \
  FUNCTION(avcodec, avcodec_parameters_to_context) \
  FUNCTION(avcodec, avcodec_receive_frame)         \
  FUNCTION(avcodec, avcodec_send_packet)           \
  FUNCTION(avformat, av_find_best_stream)          \
  FUNCTION(avformat, av_read_frame)                \
  FUNCTION(avformat, avformat_alloc_context)       \
  FUNCTION(avformat, avformat_close_input)         \
  FUNCTION(avformat, avformat_find_stream_info)    \
  FUNCTION(avformat, avformat_open_input)          \
  FUNCTION(avformat, avformat_seek_file)           \
  FUNCTION(swresample, swr_alloc_set_opts2)        \
  FUNCTION(swresample, swr_convert)                \
  FUNCTION(swresample, swr_free)                   \
  FUNCTION(swresample, swr_get_out_samples)        \
  FUNCTION(swresample, swr_init)                   \
  FUNCTION(swresample, swr_set_matrix)             \
  FUNCTION(swscale, sws_freeContext)               \
  FUNCTION(swscale, sws_getCoefficients)           \
  FUNCTION(swscale, sws_setColorspaceDetails)      \
  FUNCTION(swscale, sws_getContext)                \
  FUNCTION(swscale, sws_scale)

namespace Plotvane::Av {

#define PLOTVANE_DECLARE(library, name) inline decltype(&::name) name = nullptr;
PLOTVANE_VIDEO_LIBRARIES(PLOTVANE_DECLARE)
#undef PLOTVANE_DECLARE

/// Loads the libraries on the first call. Must be called before any of their functions. Returns an error
/// message, or an empty string on success. Thread-safe.
const std::string& LoadLibraries();

}  // namespace Plotvane::Av
