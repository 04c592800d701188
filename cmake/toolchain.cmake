# Compiler, warnings and the flavours of the build. CMake's own build types are not used: a
# flavour decides optimisation and sanitizers together.

set(FLAVOUR debug CACHE STRING "debug (address and undefined-behaviour sanitizers), fuzz (the same), tsan or release")
set_property(CACHE FLAVOUR PROPERTY STRINGS debug fuzz tsan release)

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)

add_compile_options(
  -Wall -Wextra -Werror
  -Wshadow -Wnon-virtual-dtor -Woverloaded-virtual -Wimplicit-fallthrough -Wshorten-64-to-32
  # A field left out of a designated initializer takes its default; that is how records are built.
  -Wno-missing-designated-field-initializers
  # The standard library uses what it has deprecated itself, and precompiled it does so aloud.
  -Wno-deprecated-declarations
  -fno-omit-frame-pointer
  # Any module may end up in a shared library; none of its functions is replaced from outside.
  -fPIC -fno-semantic-interposition
  # What is embedded of paths reads src/..., the same from every clone, so that clones share what they
  # have compiled. ccache hands the compiler paths relative to the build folder.
  -ffile-compilation-dir=. -ffile-prefix-map=../../= -ffile-prefix-map=${CMAKE_SOURCE_DIR}/=
  # Line tables name functions and lines in reports and keep hundreds of test programs small.
  -gline-tables-only)
add_link_options(-fuse-ld=lld -Wl,--gc-sections)

if(FLAVOUR MATCHES "^(debug|fuzz)$")
  set(sanitizers -fsanitize=address,undefined -fno-sanitize-recover=all)
  add_compile_options(-O1 ${sanitizers} -fsanitize-address-use-after-scope)
  add_link_options(${sanitizers})
  if(FLAVOUR STREQUAL "fuzz")
    add_compile_options(-fsanitize=fuzzer-no-link)  # lets the fuzzers see which code they reach
  endif()
elseif(FLAVOUR STREQUAL "tsan")
  add_compile_options(-O1 -fsanitize=thread)
  add_link_options(-fsanitize=thread)
elseif(FLAVOUR STREQUAL "release")
  add_compile_options(-O2 -ffunction-sections -fdata-sections)
  add_link_options(-Wl,--as-needed)  # most of the client's short life is spent loading libraries
else()
  message(FATAL_ERROR "FLAVOUR is '${FLAVOUR}': debug, fuzz, tsan or release")
endif()

if(FLAVOUR MATCHES "^(debug|tsan)$")
  set(LIBRARY_KIND SHARED)
else()
  set(LIBRARY_KIND STATIC)
endif()
# What a program of another build, such as an interpreter, has to preload if it loads a library of this one.
set(SANITIZER_LIBRARY "")
if(FLAVOUR MATCHES "^(debug|tsan)$")
  string(REPLACE "debug" "asan" runtime ${FLAVOUR})
  execute_process(COMMAND ${CMAKE_CXX_COMPILER}
                          -print-file-name=libclang_rt.${runtime}-${CMAKE_SYSTEM_PROCESSOR}.so
                  OUTPUT_VARIABLE SANITIZER_LIBRARY OUTPUT_STRIP_TRAILING_WHITESPACE)
endif()
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)  # a changed library is no reason to link its users again

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(Boost 1.81 REQUIRED)

# BoringSSL exports the same symbols as OpenSSL: a program that links it links no OpenSSL, not even
# through another library.
find_library(boring_crypto NAMES crypto PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/android
             NO_DEFAULT_PATH REQUIRED)
find_library(boring_ssl NAMES ssl PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/android
             NO_DEFAULT_PATH REQUIRED)
add_library(boringssl INTERFACE)
target_include_directories(boringssl SYSTEM INTERFACE /usr/include/android)
target_link_libraries(boringssl INTERFACE ${boring_ssl} ${boring_crypto})

# GoogleTest is compiled here so that the sanitizers see into it.
set(googletest /usr/src/googletest)
add_library(gtest ${LIBRARY_KIND} EXCLUDE_FROM_ALL ${googletest}/googletest/src/gtest-all.cc
                                                   ${googletest}/googlemock/src/gmock-all.cc)
target_include_directories(gtest SYSTEM PUBLIC ${googletest}/googletest/include
                                               ${googletest}/googlemock/include)
target_include_directories(gtest SYSTEM PRIVATE ${googletest}/googletest ${googletest}/googlemock)
target_compile_options(gtest PRIVATE -w)
target_link_libraries(gtest PUBLIC Threads::Threads)
add_library(test_main STATIC EXCLUDE_FROM_ALL ${CMAKE_SOURCE_DIR}/cmake/test_main.cc)
target_link_libraries(test_main PUBLIC gtest)

include(cmake/qt.cmake)
include(cmake/precompile.cmake)
