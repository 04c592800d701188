/*
 * Opens the bundled App library and hands control to its vayl_app_run; if either cannot be found,
 * prints the loader's error and returns 1.
 */
#include "vayl_app/windows.h"

#include <dlfcn.h>

#include <cstdio>

#include "paths/bundle.h"

namespace vayl_app {

int run_windows(int argc, char** argv) {
  void* app = ::dlopen(paths::bundled_library("App").c_str(), RTLD_NOW | RTLD_LOCAL);
  auto run = app ? reinterpret_cast<int (*)(int, char**)>(::dlsym(app, "vayl_app_run")) : nullptr;
  if (!run) {
    std::fprintf(stderr, "The app's windows cannot be loaded: %s\n", ::dlerror());
    return 1;
  }
  return run(argc, argv);
}

}  // namespace vayl_app
