# Qt for the modules in src/gui: they link `qt`. Widgets alone: modules.cmake refuses the parts of Qt that
# bring a second TLS library into a process with BoringSSL.
find_package(Qt6 6.4 REQUIRED COMPONENTS DBus Widgets Svg Test WebEngineWidgets)
add_library(qt INTERFACE)
target_link_libraries(qt INTERFACE Qt6::Widgets Qt6::Svg)
target_compile_definitions(qt INTERFACE QT_NO_KEYWORDS)  # `emit` and `slots` are names like others

# Embeds files into the module that the folder's CMakeLists.txt has declared before. Qt finds each as
# ":/<module>/<folder>/<file name>", once `Q_INIT_RESOURCE(<module>_<folder>)` has run.
function(embed_files folder)
  cmake_path(GET CMAKE_CURRENT_SOURCE_DIR FILENAME module)
  set(name ${module}_${folder})
  set(entries "")
  foreach(file IN LISTS ARGN)
    cmake_path(GET file FILENAME alias)
    string(APPEND entries "<file alias=\"${alias}\">${file}</file>\n")
  endforeach()
  set(list ${CMAKE_CURRENT_BINARY_DIR}/${name}.qrc)
  file(CONFIGURE OUTPUT ${list}
       CONTENT "<RCC><qresource prefix=\"/${module}/${folder}\">\n${entries}</qresource></RCC>\n" @ONLY)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${name}.cc)
  add_custom_command(OUTPUT ${source} COMMAND Qt6::rcc --name ${name} --output ${source} ${list}
                     DEPENDS ${list} ${ARGN} VERBATIM)
  set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS -w)
  target_sources(${module} PRIVATE ${source})
endfunction()
