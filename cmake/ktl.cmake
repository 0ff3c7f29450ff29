# The kinds of target of this project. All share the warnings and, when asked for, the sanitizers.

add_library(ktl_flags INTERFACE)
target_compile_options(ktl_flags INTERFACE -Wall -Wextra -Wno-missing-field-initializers -Werror)
target_compile_definitions(ktl_flags INTERFACE _FILE_OFFSET_BITS=64)
target_link_libraries(ktl_flags INTERFACE Threads::Threads)
if(KTL_SANITIZE)
  target_compile_options(ktl_flags INTERFACE -fsanitize=address,undefined -fno-sanitize-recover=undefined
                                             -fno-omit-frame-pointer)
  target_link_options(ktl_flags INTERFACE -fsanitize=address,undefined)
endif()
# Line numbers for stack traces. Everything that a debugger shows: -DCMAKE_CXX_FLAGS_DEBUG=-g2.
string(REGEX REPLACE "-g( |$)" "-g1\\1" CMAKE_CXX_FLAGS_RELWITHDEBINFO "${CMAKE_CXX_FLAGS_RELWITHDEBINFO}")
string(REGEX REPLACE "-g( |$)" "-g1\\1" CMAKE_CXX_FLAGS_DEBUG "${CMAKE_CXX_FLAGS_DEBUG}")

# It links a windowed test in a fraction of a second.
find_program(MOLD mold)
if(MOLD)
  target_link_options(ktl_flags INTERFACE -fuse-ld=mold)
endif()

# What an installation consists of, without tests and benchmarks.
add_custom_target(programs)

# ktl_add_folders(folder...): those of them that have something to build, in this order.
function(ktl_add_folders)
  foreach(folder ${ARGN})
    if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/CMakeLists.txt)
      add_subdirectory(${folder})
    endif()
  endforeach()
endfunction()

# ktl_library(name USES other... SOURCES file...): the static library of one folder below src/.
#
# Its headers are included as "name/header.h". Only the folders that it uses are on its include path, so an
# include against the direction of dependencies does not compile. "gui/toolkit" is the target gui-toolkit.
function(ktl_library name)
  cmake_parse_arguments(ARG "" "" "USES;SOURCES" ${ARGN})
  string(REPLACE "/" "-" target ${name})
  set(include_root ${CMAKE_BINARY_DIR}/include/${target})
  cmake_path(GET name PARENT_PATH parent)
  file(MAKE_DIRECTORY ${include_root}/${parent})
  if(NOT IS_SYMLINK ${include_root}/${name})
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${include_root}/${name} SYMBOLIC)
  endif()
  add_library(${target} STATIC ${ARG_SOURCES})
  target_include_directories(${target} PUBLIC ${include_root})
  target_link_libraries(${target} PUBLIC ${ARG_USES} ktl_flags)
  if(parent STREQUAL "gui")
    target_link_libraries(${target} PUBLIC PkgConfig::gtk)
    target_precompile_headers(${target} REUSE_FROM gui-pch)
  endif()
endfunction()

# ktl_test_program(name USES library... SOURCES file...): a program that only tests or the build run.
function(ktl_test_program name)
  cmake_parse_arguments(ARG "" "" "USES;SOURCES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_USES} ktl_flags)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
  add_dependencies(${name} data)
endfunction()

# ktl_program(name USES library... SOURCES file...): a program of the suite, left in build/bin and installed.
function(ktl_program name)
  ktl_test_program(${name} ${ARGN})
  add_dependencies(programs ${name})
  install(TARGETS ${name} DESTINATION bin)
endfunction()

# ktl_test(name USES library... PROGRAMS target... SOURCES file...): GoogleTest cases, known to CTest.
#
# Tests that start programs of this project or read generated data name their targets under PROGRAMS. They
# find the programs through KTL_BIN_DIR, the installed data through KTL_ROOT_DIR.
function(ktl_test name)
  cmake_parse_arguments(ARG "" "" "USES;PROGRAMS;SOURCES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_USES} test-support GTest::gtest_main ktl_flags)
  add_dependencies(${name} data ${ARG_PROGRAMS})
  # GLib's own allocator would hide leaks and freed widgets from the sanitizers.
  # Names with the values of parameters would be full of bytes and addresses.
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 NO_PRETTY_VALUES
                       PROPERTIES TIMEOUT 300 ENVIRONMENT G_SLICE=always-malloc)
endfunction()

# ktl_benchmark(name USES library... SOURCES file...): prints rates or ratios; never part of the tests.
function(ktl_benchmark name)
  ktl_test_program(${name} ${ARGN})
  target_link_libraries(${name} PRIVATE benchmark::benchmark)
endfunction()
