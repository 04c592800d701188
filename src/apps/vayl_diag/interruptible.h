#pragma once

#include "async/select.h"
#include "error/error.h"
#include "supervision/shutdown.h"

namespace vayl_diag {

// Ends the work when the user presses Ctrl+C or the system ends the process. What it was doing is
// dropped, and so cleans up behind itself.
template <class T>
async::Task<error::Result<T>> interruptible(async::Task<error::Result<T>> work) {
  supervision::ShutdownHandle shutdown;
  co_return co_await async::select(
      async::on(shutdown.requested(),
                []() -> error::Result<T> { return std::unexpected("interrupted"); }),
      async::on(std::move(work), [](error::Result<T> result) { return result; }));
}

}  // namespace vayl_diag
