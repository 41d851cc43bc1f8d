# Finds the external libraries. Each becomes a target such as Lib::ZLIB, for the argument LIBS of plotvane_library.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
foreach(entry
    "SDL2 sdl2" "X11 x11" "XSS xscrnsaver" "GLES glesv2" "FREETYPE freetype2" "HARFBUZZ harfbuzz" "SNDFILE sndfile" "CURL libcurl"
    "PNG libpng" "JPEG libturbojpeg" "WEBP libwebp" "ZLIB zlib" "CRYPTO libcrypto" "SSL libssl" "ZIP libzip"
    "AVFORMAT libavformat" "AVCODEC libavcodec" "AVUTIL libavutil" "SWSCALE libswscale"
    "SWRESAMPLE libswresample" "PUGIXML pugixml" "UNIBREAK libunibreak" "HTTPLIB cpp-httplib" "SYSTEMD libsystemd")
  separate_arguments(entry)
  list(GET entry 0 name)
  list(GET entry 1 module)
  pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${module})
  add_library(Lib::${name} ALIAS PkgConfig::${name})
endforeach()
# If more connections arrive at once than this, the system drops some, and clients retry only after a second.
target_compile_definitions(PkgConfig::HTTPLIB INTERFACE CPPHTTPLIB_LISTEN_BACKLOG=64)
find_package(nlohmann_json REQUIRED)
if(PLOTVANE_TESTS)
  find_package(GTest REQUIRED)
endif()
