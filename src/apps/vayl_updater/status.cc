/*
 * Stores a new status as a row of its own and notifies the daemon only after that, so that the
 * daemon already finds the row when it looks.
 */
#include "vayl_updater/status.h"

#include "error/try.h"
#include "events/log.h"

namespace vayl_updater {

using namespace vayl_db::updater;

error::Result<> record_status(vayl_db::Connection& database, const UpdateRequestRow& request,
                              StatusUpdate update, std::optional<std::string> installer_path) {
  // The newest row has to carry the path by itself, so a missing argument is filled from the row
  // before; a first status gets an empty path.
  if (!installer_path) {
    auto previous = TRY(latest_status(database, request.request_id));
    installer_path = previous ? std::move(previous->installer_path) : "";
  }
  TRY(append_status(database, {.request_id = request.request_id,
                               .status = update.status,
                               .target_version = request.target_version,
                               .rollback_version = request.rollback_version,
                               .installer_path = *std::move(installer_path),
                               .error = update.error,
                               .error_detail = std::move(update.error_detail),
                               .timestamp = now()}));
  TRY(notify_status_change());
  LOG_INFO("Status -> {}", to_debug(update.status));
  return {};
}

}  // namespace vayl_updater
