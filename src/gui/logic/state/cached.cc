/*
 * Sorts errors for Cached::refresh(), which pauses and retries after those accepted here and stops
 * after others.
 */
#include "state/cached.h"

namespace state {

bool may_pass_by_itself(const vayl_ipc::IpcError& error) {
  return std::holds_alternative<vayl_ipc::Timeout>(error) ||
         std::holds_alternative<vayl_ipc::CriticalError>(error) ||
         (error.status() && *error.status() == vayl_ipc::IpcStatus::RateLimited);
}

}  // namespace state
