# Precompiled headers: without them a source file spends half a second on the standard library, and a
# test another second on GoogleTest. Include what you use all the same.
#
# CMake's own support writes the path of the clone into them, so that ccache would find nothing that
# another clone has compiled. Here they are made of a header that every clone finds at the same place.

#   precompile(NAME HEADERS vector ... OPTIONS -isystem ...)
function(precompile name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "HEADERS;OPTIONS")
  get_directory_property(options COMPILE_OPTIONS)
  list(TRANSFORM arg_HEADERS REPLACE "(.+)" "-include;\\1")
  set(output ${CMAKE_BINARY_DIR}/${name}.pch)
  add_custom_command(
    OUTPUT ${output}
    COMMAND ${CMAKE_CXX_COMPILER} ${CMAKE_CXX23_STANDARD_COMPILE_OPTION} ${options} ${arg_OPTIONS}
            ${arg_HEADERS} -fpch-instantiate-templates -Xclang -fno-pch-timestamp
            -MD -MT ${name}.pch -MF ${name}.d -x c++-header /usr/include/stdc-predef.h -o ${output}
    DEPFILE ${name}.d
    COMMENT "Precompiling ${name}"
    VERBATIM)
  add_custom_target(${name} DEPENDS ${output})
endfunction()

function(use_precompiled target name)
  add_dependencies(${target} ${name})
  target_compile_options(${target} PRIVATE -include-pch ${CMAKE_BINARY_DIR}/${name}.pch)
endfunction()

set(standard_headers
    algorithm array atomic chrono compare concepts coroutine cstdint deque expected functional map
    memory mutex optional set span string string_view system_error tuple utility variant vector)
precompile(standard_headers HEADERS ${standard_headers})
precompile(test_headers HEADERS ${standard_headers} gmock/gmock.h gtest/gtest.h
           OPTIONS -isystem ${googletest}/googletest/include -isystem ${googletest}/googlemock/include)
