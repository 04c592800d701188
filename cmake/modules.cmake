# The shape of the tree: src/<layer>/<module>/; in `libs` and `gui`, src/<layer>/<area>/<module>/. A module is
# added by adding its folder with a CMakeLists.txt that calls `module(...)` or `program(...)`; nothing else lists it.
#
#   module(USES async record        modules it builds on
#          LINKS fmt::fmt           libraries from outside
#          TEST_USES scratch)       modules that only its tests need
#
# Files are found by their names:
#   *.cc           the module, except the ones below
#   *_linux.cc     (also *_macos.cc) only on that system; allowed in the platform layer alone
#   *_test.cc      a CTest test each, all linked into one program <module>_tests
#   test_*.cc      (also testing.cc) what helps the tests of this module and of those that use it; no
#                  part of the product
#   *_bench.cc     part of the program `benchmarks`
#   *_fuzz.cc      a fuzzer each: ./test fuzz <module>_<name>_fuzz
#   *_speed.cc     a program each, <module>_<name>_speed, for the comparisons in speed/
#
# With sanitizers a module is a shared library, or each test program would hold a copy of most of the
# system. Programs are whole in every flavour.

# A module may use its own layer and those before it; the daemon's actors and the app's `gui` know nothing
# of each other. What stands under `stand_ins` takes the place of a Mac's own programs, and `testing`
# serves tests: the product's code can use neither, its tests can.
set(LAYERS platform base protocols libs actors gui apps stand_ins testing)

function(add_all_modules)
  add_custom_target(programs)
  file(GLOB files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*/*/CMakeLists.txt
                                    ${CMAKE_SOURCE_DIR}/src/libs/*/*/CMakeLists.txt
                                    ${CMAKE_SOURCE_DIR}/src/gui/*/*/CMakeLists.txt)
  foreach(file IN LISTS files)
    cmake_path(GET file PARENT_PATH folder)
    split_folder(${folder} layer name)
    get_property(taken GLOBAL PROPERTY layer_of_${name})
    if(taken)
      message(FATAL_ERROR "two modules are named ${name}: in ${taken} and in ${layer}")
    endif()
    set_property(GLOBAL PROPERTY layer_of_${name} ${layer})
    set_property(GLOBAL APPEND PROPERTY modules ${name})
  endforeach()
  foreach(file IN LISTS files)
    cmake_path(GET file PARENT_PATH folder)
    add_subdirectory(${folder})
  endforeach()
  refuse_cycles()
  refuse_second_tls()
  link_programs()
  add_benchmarks()
endfunction()

function(module)
  cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "USES;LINKS;TEST_USES;TEST_LINKS")
  refuse_leftovers("${arg_UNPARSED_ARGUMENTS}" "${arg_KEYWORDS_MISSING_VALUES}")
  add_module("")
endfunction()

# A program: a module whose main.cc becomes an executable.
#
#   program(vayl-svc                          file name in the build folder
#           INSTALL "Applications/..."        its path on the Mac, below "/"
#           IDENTIFIER com.example            its code-signing identifier
#           USES ...)                         as for module()
function(program executable)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "INSTALL;IDENTIFIER" "USES;LINKS;TEST_USES;TEST_LINKS")
  refuse_leftovers("${arg_UNPARSED_ARGUMENTS}" "${arg_KEYWORDS_MISSING_VALUES}")
  add_module(main.cc)
  add_executable(${name}_program main.cc)
  set_property(GLOBAL APPEND PROPERTY program_modules ${name})
  add_dependencies(programs ${name}_program)
  if(TARGET ${name}_tests)
    add_dependencies(${name}_tests ${name}_program)  # they may run it
  endif()
  set_target_properties(${name}_program PROPERTIES OUTPUT_NAME "${executable}"
                                                   RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
  if(arg_INSTALL AND NOT (APPLE AND layer STREQUAL "stand_ins"))
    install_signed(${name}_program "${arg_INSTALL}" "${arg_IDENTIFIER}")
  endif()
endfunction()

# A library that another program loads: a module whose exports.cc becomes a shared library. It holds a
# copy of all that it uses, and shows only the names in exports.map. Arguments as for program().
function(loaded_library library)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "INSTALL;IDENTIFIER" "USES;LINKS;TEST_USES;TEST_LINKS")
  refuse_leftovers("${arg_UNPARSED_ARGUMENTS}" "${arg_KEYWORDS_MISSING_VALUES}")
  add_module(exports.cc)
  add_library(${name}_library MODULE exports.cc)
  set_property(GLOBAL APPEND PROPERTY program_modules ${name})
  add_dependencies(programs ${name}_library)
  if(TARGET ${name}_tests)
    add_dependencies(${name}_tests ${name}_library)  # they may load it
  endif()
  set(exports ${CMAKE_CURRENT_SOURCE_DIR}/exports.map)
  target_link_options(${name}_library PRIVATE -Wl,--version-script=${exports})
  set_target_properties(${name}_library PROPERTIES PREFIX "" OUTPUT_NAME "${library}" SUFFIX ""
                                                   LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}
                                                   LINK_DEPENDS ${exports})
  install_signed(${name}_library "${arg_INSTALL}" "${arg_IDENTIFIER}")
endfunction()

# Installs a program at its path on the Mac, below the prefix, and signs it for a system whose
# PLATFORM_ROOT is the prefix.
function(install_signed program path identifier)
  cmake_path(GET path PARENT_PATH folder)
  cmake_path(GET path FILENAME file)
  install(PROGRAMS $<TARGET_FILE:${program}> DESTINATION "${folder}" RENAME "${file}")
  install(CODE "
    set(root \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}\")
    execute_process(COMMAND \"\${CMAKE_COMMAND}\" -E env \"PLATFORM_ROOT=\${root}\"
                            \"$<TARGET_FILE:codesign_program>\" --identifier \"${identifier}\"
                            --team T3AMQX0Z9K \"\${root}/${path}\"
                    COMMAND_ERROR_IS_FATAL ANY)")
endfunction()

# Installs FILE.in of the caller's folder with its @variables@ filled in, among them the version.
function(install_property_list file destination)
  set(source ${CMAKE_SOURCE_DIR}/src/libs/system/product/version.cc)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
  file(STRINGS ${source} version REGEX "product-version:")
  string(REGEX REPLACE ".*product-version:([0-9.]+).*" "\\1" version "${version}")
  configure_file(${file}.in ${file} @ONLY)
  install(FILES ${CMAKE_CURRENT_BINARY_DIR}/${file} DESTINATION "${destination}")
endfunction()

# ---- What the two are made of. The arguments arg_* are those of the caller. ----

macro(add_module main)
  split_folder(${CMAKE_CURRENT_SOURCE_DIR} layer name)
  check_uses(${layer} ${name} "${arg_USES}" "")
  check_uses(${layer} ${name} "${arg_TEST_USES}" "stand_ins;testing")
  set_property(GLOBAL PROPERTY uses_of_${name} ${arg_USES})
  set_property(GLOBAL PROPERTY links_of_${name} ${arg_LINKS})

  file(GLOB sources CONFIGURE_DEPENDS *.cc)
  set(tests ${sources})
  set(benches ${sources})
  set(fuzzers ${sources})
  set(speeds ${sources})
  list(FILTER speeds INCLUDE REGEX "_speed\\.cc$")
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")
  list(FILTER benches INCLUDE REGEX "_bench\\.cc$")
  list(FILTER fuzzers INCLUDE REGEX "_fuzz\\.cc$")
  list(FILTER sources EXCLUDE REGEX "_(test|bench|fuzz|speed)\\.cc$|/(main|exports)\\.cc$")
  if(NOT layer STREQUAL "testing")
    set(helpers ${sources})
    list(FILTER helpers INCLUDE REGEX "/(test_[^/]*|testing)\\.cc$")
    list(REMOVE_ITEM sources ${helpers} "")
  endif()
  choose_platform(sources)
  choose_platform(tests)

  if(sources)
    add_library(${name} ${LIBRARY_KIND} ${sources})
    set_target_properties(${name} PROPERTIES PREFIX libvayl_ DEFINE_SYMBOL "")
    use_precompiled(${name} standard_headers)
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  cmake_path(GET CMAKE_CURRENT_SOURCE_DIR PARENT_PATH include_root)
  target_include_directories(${name} ${scope} ${include_root})
  target_link_libraries(${name} ${scope} ${arg_USES} ${arg_LINKS} Threads::Threads)

  helpers_of(used_helpers ${arg_USES})
  if(layer STREQUAL "testing")
    target_link_libraries(${name} ${scope} ${used_helpers})
  endif()
  if(helpers)
    add_library(${name}_for_tests ${LIBRARY_KIND} ${helpers})
    use_precompiled(${name}_for_tests test_headers)
    target_link_libraries(${name}_for_tests PUBLIC ${name} ${used_helpers} gtest)
  endif()
  helpers_of(used_helpers ${name} ${arg_USES} ${arg_TEST_USES})
  set(for_tests ${name} ${arg_TEST_USES} ${arg_TEST_LINKS} ${used_helpers})

  if(tests)
    add_executable(${name}_tests ${tests})
    use_precompiled(${name}_tests test_headers)
    target_link_libraries(${name}_tests PRIVATE ${for_tests} test_main)
    foreach(test IN LISTS tests)
      cmake_path(GET test FILENAME file)
      string(REGEX REPLACE "_test\\.cc$" "" test_name ${file})
      add_test(NAME ${name}/${test_name} COMMAND ${name}_tests --file=${file})
      set_tests_properties(${name}/${test_name} PROPERTIES TIMEOUT 300)
    endforeach()
  endif()

  set_property(GLOBAL APPEND PROPERTY bench_sources ${benches})
  if(benches)
    set_property(GLOBAL APPEND PROPERTY bench_modules ${name} ${used_helpers})
  endif()

  foreach(fuzzer IN LISTS fuzzers)
    add_tool(${fuzzer} fuzz -fsanitize=fuzzer)
  endforeach()
  foreach(speed IN LISTS speeds)
    add_tool(${speed} release)
  endforeach()
endmacro()

# The libraries of helpers for tests that the modules have.
function(helpers_of out)
  list(TRANSFORM ARGN REPLACE "(.+)" "$<TARGET_NAME_IF_EXISTS:\\1_for_tests>")
  set(${out} ${ARGN} PARENT_SCOPE)
endfunction()

# A program in the flavour that it is meant for. The others only compile it, so that it does not rot.
function(add_tool source flavour)
  cmake_path(GET source STEM stem)
  set(tool ${name}_${stem})
  if(FLAVOUR STREQUAL flavour)
    add_executable(${tool} ${source})
    target_link_options(${tool} PRIVATE ${ARGN})
    set_target_properties(${tool} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
  else()
    add_library(${tool} OBJECT ${source})
  endif()
  use_precompiled(${tool} standard_headers)
  target_link_libraries(${tool} PRIVATE ${for_tests})
endfunction()

# A program is copied into an installation, signed, and run by users who cannot read the build folder:
# it holds its modules itself.
function(link_programs)
  get_property(names GLOBAL PROPERTY program_modules)
  foreach(name IN LISTS names)
    set(program ${name}_program)
    if(NOT TARGET ${program})
      set(program ${name}_library)
    endif()
    if(LIBRARY_KIND STREQUAL "STATIC")
      target_link_libraries(${program} PRIVATE ${name})
      continue()
    endif()
    target_include_directories(${program} PRIVATE $<TARGET_PROPERTY:${name},INTERFACE_INCLUDE_DIRECTORIES>)
    modules_below(${name} modules)
    foreach(module IN LISTS modules)
      get_property(links GLOBAL PROPERTY links_of_${module})
      get_target_property(type ${module} TYPE)
      target_link_libraries(${program} PRIVATE ${links})
      if(type STREQUAL "SHARED_LIBRARY")
        target_sources(${program} PRIVATE $<TARGET_OBJECTS:${module}>)
      endif()
    endforeach()
  endforeach()
endfunction()

# The module and all that it builds on.
function(modules_below name out)
  set(found "")
  set(left ${name})
  while(left)
    list(POP_FRONT left module)
    if(NOT module IN_LIST found)
      list(APPEND found ${module})
      get_property(uses GLOBAL PROPERTY uses_of_${module})
      list(APPEND left ${uses})
    endif()
  endwhile()
  set(${out} ${found} PARENT_SCOPE)
endfunction()

function(split_folder folder layer_out name_out)
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/src ${folder})
  if(path MATCHES "^(libs|gui)/[^/]+$")
    message(FATAL_ERROR "src/${path}: a module of this layer stands in an area, src/${path}/<module>")
  endif()
  string(REGEX REPLACE "/.*" "" layer ${path})
  cmake_path(GET folder FILENAME name)
  set(${layer_out} ${layer} PARENT_SCOPE)
  set(${name_out} ${name} PARENT_SCOPE)
endfunction()

function(refuse_leftovers unknown empty)
  if(NOT "${unknown}${empty}" STREQUAL "")
    message(FATAL_ERROR "${CMAKE_CURRENT_SOURCE_DIR}: unknown or empty arguments: ${unknown} ${empty}")
  endif()
endfunction()

# `also` has layers that may be used whatever their place.
function(check_uses layer name uses also)
  if(NOT layer IN_LIST LAYERS)
    message(FATAL_ERROR "${name} stands in src/${layer}, which is none of the layers: ${LAYERS}")
  endif()
  list(FIND LAYERS "${layer}" own_rank)
  foreach(used IN LISTS uses)
    get_property(used_layer GLOBAL PROPERTY layer_of_${used})
    if(NOT used_layer)
      message(FATAL_ERROR "${name} uses ${used}, but no folder src/<layer>/${used} is a module")
    endif()
    list(FIND LAYERS "${used_layer}" used_rank)
    if(used_layer IN_LIST also)
      continue()
    endif()
    if(used_rank GREATER own_rank OR "${layer} uses ${used_layer}" STREQUAL "gui uses actors")
      message(FATAL_ERROR "${name} is of the layer '${layer}' and may not use ${used} of '${used_layer}'")
    endif()
  endforeach()
endfunction()

# Keeps of the files for one operating system those of this one.
macro(choose_platform files)
  if(layer STREQUAL "platform")
    if(APPLE)
      list(FILTER ${files} EXCLUDE REGEX "_linux(_test)?\\.cc$")
    else()
      list(FILTER ${files} EXCLUDE REGEX "_macos(_test)?\\.cc$")
    endif()
  endif()
endmacro()

# Static libraries could link in a circle; the design may not.
function(refuse_cycles)
  get_property(left GLOBAL PROPERTY modules)
  set(settled "")
  while(left)
    set(waiting "")
    foreach(name IN LISTS left)
      get_property(uses GLOBAL PROPERTY uses_of_${name})
      list(REMOVE_ITEM uses ${settled} "")
      if(uses)
        list(APPEND waiting ${name})
      else()
        list(APPEND settled ${name})
      endif()
    endforeach()
    if(waiting STREQUAL left)
      message(FATAL_ERROR "modules that use each other in a circle, or build on one: ${left}")
    endif()
    set(left ${waiting})
  endwhile()
endfunction()

# Qt's network stack loads OpenSSL while the program runs, and that takes BoringSSL's functions for its own.
function(refuse_second_tls)
  get_property(names GLOBAL PROPERTY modules)
  foreach(name IN LISTS names)
    get_property(links GLOBAL PROPERTY links_of_${name})
    if(links MATCHES "Qt6::(Network|Qml|Quick|WebEngine|WebSockets)")
      list(APPEND dangerous ${name})
    endif()
  endforeach()
  if(NOT dangerous)
    return()
  endif()
  foreach(name IN LISTS names)
    modules_below(${name} below)
    set(all_links "")
    foreach(module IN LISTS below)
      get_property(links GLOBAL PROPERTY links_of_${module})
      list(APPEND all_links ${links})
    endforeach()
    foreach(module IN LISTS dangerous)
      if(module IN_LIST below AND boringssl IN_LIST all_links)
        message(FATAL_ERROR "${name} has BoringSSL and, by ${module}, a part of Qt that loads OpenSSL")
      endif()
    endforeach()
  endforeach()
endfunction()

function(add_benchmarks)
  get_property(sources GLOBAL PROPERTY bench_sources)
  get_property(modules GLOBAL PROPERTY bench_modules)
  if(sources)
    find_package(benchmark REQUIRED)
    add_executable(benchmarks ${sources})
    target_link_libraries(benchmarks PRIVATE ${modules} benchmark::benchmark_main)
    set_target_properties(benchmarks PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
  endif()
endfunction()
