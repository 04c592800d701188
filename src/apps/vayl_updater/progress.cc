#include "vayl_updater/progress.h"

#include <cstdio>

#include "async/time.h"

namespace vayl_updater {

namespace {

async::Task<> tell_later(std::string line) {
  co_await async::sleep(std::chrono::seconds(5));
  tell(line);
}

}  // namespace

// A pipe would hold the line back until the end.
void tell(const std::string& line) {
  std::puts(line.c_str());
  std::fflush(stdout);
}

async::TaskHandle<> tell_if_slow(std::string line) {
  return async::spawn_local("telling of a wait", tell_later(std::move(line)));
}

}  // namespace vayl_updater
