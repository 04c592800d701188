/*
 * Keeps the retired mark in the database, opening a connection for each operation on a blocking
 * task. Errors are logged and not passed on, and a failed read counts as not retired, which costs
 * at most a needless sweep.
 */
#include "actor_network_extension/retirement_record.h"

#include "async/blocking.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "paths/paths.h"
#include "vayl_db/packet_tunnel_retirement.h"

namespace actor_network_extension {

namespace {

namespace table = vayl_db::packet_tunnel_retirement;

// Waits until the change is on the disk: if a power cut took back a clear, nobody would retire an
// armed tunnel.
template <class Operation>
auto with_db(Operation operation) {
  using Result = std::invoke_result_t<Operation, vayl_db::Connection&>;
  // The operation is captured by copy, because the task may run after this function has returned.
  return async::blocking([operation]() -> Result {
    auto database = TRY(vayl_db::open(paths::vayl_db_path()));
    TRY(database.execute_batch("PRAGMA synchronous = FULL"), "failed to set synchronous=FULL");
    return operation(database);
  });
}

}  // namespace

async::Task<bool> RetirementRecord::is_retired() {
  // After a failed clear the mark may be outdated, so it is not even read.
  if (stale_) co_return false;
  auto retired = co_await with_db(table::is_retired);
  if (!retired)
    LOG_WARN("Failed to read the packet tunnel retirement record").with("error", retired.error());
  co_return retired.value_or(false);
}

async::Task<> RetirementRecord::record_retired() {
  std::int64_t now = async::wall_now().time_since_epoch() / std::chrono::seconds(1);
  auto recorded = co_await with_db(
      [now](vayl_db::Connection& database) { return table::record_retired(database, now); });
  if (recorded) {
    // The new mark is true whatever an earlier failed clear left behind, so reads count again.
    stale_ = false;
  } else {
    LOG_WARN("Failed to record the packet tunnel retirement").with("error", recorded.error());
  }
}

async::Task<> RetirementRecord::clear() {
  auto cleared = co_await with_db(table::clear);
  stale_ = !cleared;
  if (!cleared)
    LOG_ERROR("Failed to clear the packet tunnel retirement record").with("error", cleared.error());
}

}  // namespace actor_network_extension
