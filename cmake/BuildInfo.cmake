# Writes the version, commit and date of the build to a file:
#   cmake -DVERSION=0.1 -DFILE=bin/build-info -P cmake/BuildInfo.cmake
execute_process(COMMAND git -C ${CMAKE_CURRENT_LIST_DIR} rev-parse --short HEAD
  OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
string(TIMESTAMP date "%Y-%m-%d %H:%M" UTC)
file(WRITE ${FILE} "{\"buildID\": \"${VERSION}\", \"gitCommit\": \"${commit}\", \"date\": \"${date}\"}\n")
