/*
 * Builds a library's path from the running program's: Contents/MacOS/tool gives
 * Contents/MacOS/../Frameworks/ and the name; the ".." stays in.
 */
#include "paths/bundle.h"

#include <unistd.h>

#include "platform/processes.h"

namespace paths {

std::string bundled_library(std::string_view name) {
  const auto program = platform::executable_path(::getpid());
  const std::string path = program && *program ? **program : "";
  return path.substr(0, path.rfind('/')) + "/../Frameworks/" + std::string(name);
}

}  // namespace paths
