// Stands for the part of a Mac that starts things. No part of the product.
//
//   launchd                runs until it is ended
//   launchd --without-jobs does not start the daemons below /Library/LaunchDaemons
//   launchd ANSWER         says what the user or the administrator says: answers.h

#include <csignal>
#include <cstdio>

#include "async/runtime.h"
#include "async/select.h"
#include "async/signals.h"
#include "async/spawn.h"
#include "launchd/answers.h"
#include "launchd/jobs.h"
#include "launchd/tunnels.h"

namespace {

int fail(const std::string& reason) {
  std::fprintf(stderr, "launchd: %s\n", reason.c_str());
  return 1;
}

// The daemons end first: they still need what runs their extension.
async::Task<int> run(bool has_jobs) {
  async::Signals signals{SIGTERM, SIGINT};
  launchd::Jobs jobs;
  auto tunnels = async::spawn_local("tunnels", launchd::run_tunnels());
  async::TaskHandle<error::Error> serving;
  if (has_jobs) serving = async::spawn_local("jobs", jobs.run());
  auto failed = [](auto ended) { return fail(ended ? ended->to_text() : ended.error().text); };
  const int status =
      co_await async::select(async::on(signals.next(), [](auto) { return 0; }),
                             async::on(tunnels.wait(), failed), async::on(serving.wait(), failed));
  serving = {};
  co_await jobs.stop();
  co_return status;
}

}  // namespace

int main(int argc, char** argv) {
  using std::string_view_literals::operator""sv;
  const bool has_jobs = argc == 1;
  if (has_jobs || argv[1] == "--without-jobs"sv)
    return async::Runtime({.threads = 1}).block_on(run(has_jobs));
  auto given = launchd::give_answer(argv[1]);
  return given ? 0 : fail(given.error().description);
}
