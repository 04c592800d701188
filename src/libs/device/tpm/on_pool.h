#pragma once

#include <functional>

#include "async/blocking.h"
#include "async/task.h"
#include "tpm/tpm_error.h"

namespace tpm {

// Runs a job on the blocking pool; what it throws becomes a BackendFailure.
template <class T>
async::Task<Result<T>> on_pool(std::function<Result<T>()> job) {
  try {
    co_return co_await async::blocking(std::move(job));
  } catch (const std::exception& thrown) {
    co_return fail(TpmError::Kind::BackendFailure, thrown.what(), "join_error");
  }
}

}  // namespace tpm
