set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

set(CMAKE_CXX_FLAGS_SANITIZE
    "-O1 -g1 -fno-omit-frame-pointer -fsanitize=address,undefined -fno-sanitize-recover=undefined")
set(CMAKE_C_FLAGS_SANITIZE "${CMAKE_CXX_FLAGS_SANITIZE}")
set(CMAKE_EXE_LINKER_FLAGS_SANITIZE "-fsanitize=address,undefined")

# Treat warnings as errors only in developers' builds. `./play` must also build with compilers that warn about
# something harmless.
set(strict $<OR:$<BOOL:${PLOTVANE_STRICT}>,$<CONFIG:Sanitize>>)
# Story time is computed with 32-bit floats and compared with stored times. Fused multiply-add would round
# differently, so -ffp-contract=off forbids it.
add_compile_options(-Wall -Wextra $<${strict}:-Werror> -Wno-missing-field-initializers -ffp-contract=off)
# GCC 12 falsely reports overlapping copies in std::string.
add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-restrict>)

# Stop a program at a memory error, before a malicious file can exploit it. _FORTIFY_SOURCE needs optimization and
# clashes with the address sanitizer. Some compilers define it by themselves, with another value.
add_compile_options(-fstack-protector-strong "$<$<CONFIG:Release>:-U_FORTIFY_SOURCE;-D_FORTIFY_SOURCE=2>")
add_compile_definitions(_GLIBCXX_ASSERTIONS)
add_link_options(-Wl,-z,now)

if(PLOTVANE_FUZZ)
  # Debian's clang doesn't support -fsanitize=function in code with coroutines.
  add_compile_options(-fsanitize=fuzzer-no-link -fno-sanitize=function)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # With relative paths, several clones of the repository can share the compiler cache.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_NOHASHDIR=true CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
find_program(LLD ld.lld)
if(LLD)
  add_link_options(-fuse-ld=lld)
endif()
