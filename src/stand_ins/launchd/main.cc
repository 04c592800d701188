// Stands for the part of a Mac that starts things. No part of the product.
//
//   launchd           runs until it is ended
//   launchd ANSWER    says what the user or the administrator says: answers.h

#include <csignal>
#include <cstdio>

#include "async/runtime.h"
#include "async/select.h"
#include "async/signals.h"
#include "launchd/answers.h"
#include "launchd/tunnels.h"

namespace {

int fail(const std::string& reason) {
  std::fprintf(stderr, "launchd: %s\n", reason.c_str());
  return 1;
}

async::Task<int> run() {
  async::Signals signals{SIGTERM, SIGINT};
  co_return co_await async::select(
      async::on(signals.next(), [](auto) { return 0; }),
      async::on(launchd::run_tunnels(), [](error::Error error) { return fail(error.to_text()); }));
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) return async::Runtime({.threads = 1}).block_on(run());
  auto given = launchd::give_answer(argv[1]);
  return given ? 0 : fail(given.error().description);
}
