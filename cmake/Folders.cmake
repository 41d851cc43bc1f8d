# Adds all folders below DIR that have a CMakeLists.txt.
function(plotvane_add_folders dir)
  file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${dir}/CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    file(RELATIVE_PATH relative ${CMAKE_SOURCE_DIR} ${folder})
    add_subdirectory(${folder} ${CMAKE_BINARY_DIR}/${relative})
  endforeach()
endfunction()

# plotvane_library(USES base story LIBS Lib::ZLIB)
# Adds a library with the sources of the current folder of src/. Its name comes from the path: src/platform/text
# becomes "platform-text". USES lists libraries of other folders, LIBS external ones.
# A library can include headers only from folders that it uses, directly or indirectly. For that, each folder has its
# own include directory, with a symbolic link to the folder.
function(plotvane_library)
  cmake_parse_arguments(ARG "" "" "USES;LIBS" ${ARGN})
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "-" name ${path})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)

  set(headers ${CMAKE_BINARY_DIR}/headers/${name})
  get_filename_component(parent ${headers}/${path} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${headers}/${path} SYMBOLIC)

  if(sources)
    add_library(${name} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${headers})
  target_link_libraries(${name} ${scope} ${ARG_USES} ${ARG_LIBS})
endfunction()

# plotvane_program(storyrun USES app)
# Adds a program with the sources of the current folder. All sources except main.cpp form a library that tests can
# use, such as storyrun-parts with "storyrun/FindNextTap.h".
function(plotvane_program name)
  cmake_parse_arguments(ARG "" "" "USES;LIBS" ${ARGN})
  file(GLOB parts CONFIGURE_DEPENDS *.cpp)
  list(REMOVE_ITEM parts ${CMAKE_CURRENT_SOURCE_DIR}/main.cpp)
  if(parts)
    add_library(${name}-parts STATIC ${parts})
    target_include_directories(${name}-parts INTERFACE ${CMAKE_CURRENT_SOURCE_DIR}/..)
    target_link_libraries(${name}-parts PUBLIC ${ARG_USES} ${ARG_LIBS})
    set(ARG_USES ${name}-parts)
  endif()
  add_executable(${name} main.cpp)
  target_link_libraries(${name} PRIVATE ${ARG_USES} ${ARG_LIBS})
endfunction()

# plotvane_needs_server(test-server)
# Lets a program use tests/DemoServer.h, which starts the local game server.
function(plotvane_needs_server name)
  add_dependencies(${name} demo-server story-files)
  target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/DemoServer.cpp)
  target_link_libraries(${name} PRIVATE Lib::HTTPLIB Lib::SSL)
  target_compile_definitions(${name} PRIVATE DEMO_SERVER="$<TARGET_FILE:demo-server>"
    SAMPLE_PACKAGE="${CMAKE_BINARY_DIR}/story/package")
endfunction()

# plotvane_benchmark(USES story)
# Adds a benchmark with the sources of the current folder of bench/. `bench/run` runs all benchmarks.
function(plotvane_benchmark)
  get_filename_component(name ${CMAKE_CURRENT_SOURCE_DIR} NAME)
  plotvane_program(bench-${name} ${ARGN})
  target_include_directories(bench-${name} PRIVATE ${CMAKE_SOURCE_DIR}/bench ${CMAKE_SOURCE_DIR}/tests)
endfunction()

# plotvane_test(USES story PARTS 4 TIMEOUT 600)
# Adds a test program with the sources of the current folder of tests/. It runs without a screen and a sound device.
# The definition TEST_DATA is the path of the subfolder "data". Headers for several test programs are in tests/.
# HELPERS lists sources that tests in other folders use too. They form a library: tests with
# "USES test-nodes-helpers" can include "nodes/SceneFixture.h".
# PARTS splits a slow program into several processes that run in parallel. TIMEOUT is in seconds.
function(plotvane_test)
  cmake_parse_arguments(ARG "" "TIMEOUT;PARTS" "USES;LIBS;HELPERS" ${ARGN})
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "-" name ${path})
  if(NOT ARG_TIMEOUT)
    set(ARG_TIMEOUT 300)
  endif()
  if(NOT ARG_PARTS)
    set(ARG_PARTS 1)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(ARG_HELPERS)
    list(TRANSFORM ARG_HELPERS PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
    list(REMOVE_ITEM sources ${ARG_HELPERS})
    add_library(test-${name}-helpers STATIC ${ARG_HELPERS})
    target_link_libraries(test-${name}-helpers PUBLIC ${ARG_USES} ${ARG_LIBS} GTest::gmock)
    target_include_directories(test-${name}-helpers PUBLIC ${CMAKE_SOURCE_DIR}/tests)
    set(ARG_USES test-${name}-helpers)
  endif()
  add_executable(test-${name} ${sources})
  target_link_libraries(test-${name} PRIVATE ${ARG_USES} ${ARG_LIBS} GTest::gmock GTest::gtest_main)
  target_include_directories(test-${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
  target_compile_definitions(test-${name} PRIVATE TEST_DATA="${CMAKE_CURRENT_SOURCE_DIR}/data")
  math(EXPR last "${ARG_PARTS} - 1")
  foreach(part RANGE ${last})
    set(test ${name})
    if(part GREATER 0)
      string(APPEND test -${part})
    endif()
    add_test(NAME ${test} COMMAND test-${name})
    # Without intercept_tls_get_addr=0, the leak check sometimes misinterprets thread-local memory of graphics drivers
    # and crashes.
    set_tests_properties(${test} PROPERTIES TIMEOUT ${ARG_TIMEOUT} ENVIRONMENT
      "GTEST_TOTAL_SHARDS=${ARG_PARTS};GTEST_SHARD_INDEX=${part};SDL_VIDEODRIVER=offscreen;no_proxy=*;SDL_AUDIODRIVER=dummy;ASAN_OPTIONS=detect_stack_use_after_return=0:intercept_tls_get_addr=0;LSAN_OPTIONS=suppressions=\"${CMAKE_SOURCE_DIR}/tests/leaks.txt\":print_suppressions=0")
  endforeach()
endfunction()
