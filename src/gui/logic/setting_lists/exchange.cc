/*
 * Replaces an entry in two requests, with a third to undo the first when the second fails.
 */
#include "setting_lists/exchange.h"

#include "error/try.h"
#include "events/log.h"

namespace setting_lists {

async::Task<vayl_ipc::IpcResult<>> exchange(Request add_new, Request remove_old,
                                            Request remove_new) {
  // When the addition fails, its error is returned here and the old entry has not been touched.
  CO_TRY(co_await add_new());
  auto removed = co_await remove_old();
  if (removed) co_return {};
  LOG_ERROR("Unable to remove the old entry. Attempting recovery.").with("err", removed.error());
  auto recovered = co_await remove_new();
  if (!recovered)
    LOG_ERROR("Unable to remove the new entry. Recovery failed.").with("err", recovered.error());
  // The failed removal is reported even after a recovery that worked, since the entry was not
  // exchanged.
  co_return removed;
}

}  // namespace setting_lists
