#include "vayl_app/windows.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "platform/processes.h"

namespace vayl_app {

namespace {

constexpr auto place_in_bundle = "/../Frameworks/App";

}  // namespace

int run_windows(int argc, char** argv) {
  auto program = platform::executable_path(::getpid());
  const std::string path = program && *program ? **program : "";
  const std::string library = path.substr(0, path.rfind('/')) + place_in_bundle;
  void* app = ::dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
  auto run = app ? reinterpret_cast<int (*)(int, char**)>(::dlsym(app, "vayl_app_run")) : nullptr;
  if (!run) {
    std::fprintf(stderr, "The app's windows cannot be loaded: %s\n", ::dlerror());
    return 1;
  }
  return run(argc, argv);
}

}  // namespace vayl_app
