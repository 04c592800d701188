#pragma once

#include <csignal>

#include "async/select.h"
#include "async/signals.h"
#include "error/error.h"

namespace vayl_diag {

// The signals that end the program: Ctrl+C, the system's, and the end of its terminal, unless it
// was started to outlive that.
inline async::Signals interruptions() {
  struct sigaction hang_up = {};
  ::sigaction(SIGHUP, nullptr, &hang_up);
  if (hang_up.sa_handler == SIG_IGN) return {SIGINT, SIGTERM};
  return {SIGINT, SIGTERM, SIGHUP};
}

// Drops the work when it is interrupted. What it was doing cleans up behind itself.
template <class T>
async::Task<error::Result<T>> interruptible(async::Task<error::Result<T>> work) {
  async::Signals signals = interruptions();
  co_return co_await async::select(
      async::on(signals.next(),
                [](int) -> error::Result<T> { return std::unexpected("interrupted"); }),
      async::on(std::move(work), [](error::Result<T> result) { return result; }));
}

}  // namespace vayl_diag
