# Adds every folder below DIR that has a CMakeLists.txt.
function(plotvane_add_folders dir)
  file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${dir}/CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    file(RELATIVE_PATH relative ${CMAKE_SOURCE_DIR} ${folder})
    add_subdirectory(${folder} ${CMAKE_BINARY_DIR}/${relative})
  endforeach()
endfunction()

# plotvane_library(USES base story LIBS Lib::ZLIB)
# The library of the current folder of src/, named by its path: src/platform/text is "platform-text".
# Each folder's headers stand behind an include path of their own: a library sees those of the folders that it uses,
# and of what these use in turn, but no others.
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
# All of it but main.cpp is a library that tests can use, too: storyrun-parts, with "storyrun/FindNextTap.h".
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

# What starts the local server with the sample story, by tests/DemoServer.h.
function(plotvane_needs_server name)
  add_dependencies(${name} demo-server story-files)
  target_link_libraries(${name} PRIVATE Lib::HTTPLIB Lib::SSL)
  target_compile_definitions(${name} PRIVATE DEMO_SERVER="$<TARGET_FILE:demo-server>"
    SAMPLE_PACKAGE="${CMAKE_BINARY_DIR}/story/package")
endfunction()

# plotvane_benchmark(USES story)
# The benchmark of the current folder of bench/. `bench/run` runs them all.
function(plotvane_benchmark)
  get_filename_component(name ${CMAKE_CURRENT_SOURCE_DIR} NAME)
  plotvane_program(bench-${name} ${ARGN})
  target_include_directories(bench-${name} PRIVATE ${CMAKE_SOURCE_DIR}/bench ${CMAKE_SOURCE_DIR}/tests)
endfunction()

# plotvane_test(USES story)
# One test program of all sources in the current folder of tests/, run without a screen and without a sound
# card. TEST_DATA is the folder "data" beside them; what several programs share lies directly in tests/. A program
# that takes long runs in PARTS side by side.
function(plotvane_test)
  cmake_parse_arguments(ARG "" "TIMEOUT;PARTS" "USES;LIBS" ${ARGN})
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "-" name ${path})
  if(NOT ARG_TIMEOUT)
    set(ARG_TIMEOUT 300)
  endif()
  if(NOT ARG_PARTS)
    set(ARG_PARTS 1)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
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
    # The leak check mistakes some thread-local memory of drivers for its own records and crashes over it,
    # depending on where things happen to lie: hence intercept_tls_get_addr=0.
    set_tests_properties(${test} PROPERTIES TIMEOUT ${ARG_TIMEOUT} ENVIRONMENT
      "GTEST_TOTAL_SHARDS=${ARG_PARTS};GTEST_SHARD_INDEX=${part};SDL_VIDEODRIVER=offscreen;no_proxy=*;SDL_AUDIODRIVER=dummy;ASAN_OPTIONS=detect_stack_use_after_return=0:intercept_tls_get_addr=0;LSAN_OPTIONS=suppressions=\"${CMAKE_SOURCE_DIR}/tests/leaks.txt\":print_suppressions=0")
  endforeach()
endfunction()
