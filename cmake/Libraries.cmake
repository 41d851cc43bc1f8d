# Every outside library, found once. Folders name them behind LIBS.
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
# More connections at once than these would wait a second for another try.
target_compile_definitions(PkgConfig::HTTPLIB INTERFACE CPPHTTPLIB_LISTEN_BACKLOG=64)
find_package(nlohmann_json REQUIRED)
if(PLOTVANE_TESTS)
  find_package(GTest REQUIRED)
endif()
