set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

set(CMAKE_CXX_FLAGS_SANITIZE
    "-O1 -g1 -fno-omit-frame-pointer -fsanitize=address,undefined -fno-sanitize-recover=undefined")
set(CMAKE_C_FLAGS_SANITIZE "${CMAKE_CXX_FLAGS_SANITIZE}")
set(CMAKE_EXE_LINKER_FLAGS_SANITIZE "-fsanitize=address,undefined")

# Warnings are errors only in builds for developers: another compiler, or another optimization level, may warn
# of something harmless, and `./play` must build everywhere.
set(strict $<OR:$<BOOL:${PLOTVANE_STRICT}>,$<CONFIG:Sanitize>>)
# Story time is stepped in 32-bit floats whose results are compared with stored ones: no fused operations.
add_compile_options(-Wall -Wextra $<${strict}:-Werror> -Wno-missing-field-initializers -ffp-contract=off)
# GCC 12 warns of overlaps in std::string that can't be.
add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-restrict>)

if(PLOTVANE_FUZZ)
  # The packaged clang can't check the types of called functions where there are coroutines.
  add_compile_options(-fsanitize=fuzzer-no-link -fno-sanitize=function)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # Paths relative to the source let one clone use what another has compiled.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_NOHASHDIR=true CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
find_program(LLD ld.lld)
if(LLD)
  add_link_options(-fuse-ld=lld)
endif()
