# The three kinds of target of this project. All share the warnings and, when asked for, the sanitizers.

add_library(ktl_flags INTERFACE)
target_compile_options(ktl_flags INTERFACE -Wall -Wextra -Wno-missing-field-initializers -Werror)
target_compile_definitions(ktl_flags INTERFACE _FILE_OFFSET_BITS=64)
target_link_libraries(ktl_flags INTERFACE Threads::Threads)
if(KTL_SANITIZE)
  target_compile_options(ktl_flags INTERFACE -fsanitize=address,undefined -fno-sanitize-recover=undefined
                                             -fno-omit-frame-pointer)
  target_link_options(ktl_flags INTERFACE -fsanitize=address,undefined)
endif()

# ktl_library(name USES other... SOURCES file...): the static library of one folder below src/.
#
# Its headers are included as "name/header.h". Only the folders that it uses are on its include path, so an
# include against the direction of dependencies does not compile.
function(ktl_library name)
  cmake_parse_arguments(ARG "" "" "USES;SOURCES" ${ARGN})
  set(include_root ${CMAKE_BINARY_DIR}/include/${name})
  file(MAKE_DIRECTORY ${include_root})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${include_root}/${name} SYMBOLIC)
  add_library(${name} STATIC ${ARG_SOURCES})
  target_include_directories(${name} PUBLIC ${include_root})
  target_link_libraries(${name} PUBLIC ${ARG_USES} ktl_flags)
endfunction()

# ktl_program(name USES library... SOURCES file...): a program, left in build/bin.
function(ktl_program name)
  cmake_parse_arguments(ARG "" "" "USES;SOURCES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_USES} ktl_flags)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
endfunction()

# ktl_test(name USES library... PROGRAMS program... SOURCES file...): GoogleTest cases, known to CTest.
#
# Tests that start programs of this project name them under PROGRAMS and find them through KTL_BIN_DIR.
function(ktl_test name)
  cmake_parse_arguments(ARG "" "" "USES;PROGRAMS;SOURCES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_USES} test-support GTest::gtest_main ktl_flags)
  target_compile_definitions(${name} PRIVATE KTL_BIN_DIR="${CMAKE_BINARY_DIR}/bin")
  if(ARG_PROGRAMS)
    add_dependencies(${name} ${ARG_PROGRAMS})
  endif()
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 300)
endfunction()

# ktl_benchmark(name USES library... SOURCES file...): prints rates or ratios; never part of the tests.
function(ktl_benchmark name)
  ktl_program(${name} ${ARGN})
  target_link_libraries(${name} PRIVATE benchmark::benchmark)
endfunction()
