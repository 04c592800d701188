#include "vayl_updater/status.h"

#include "error/try.h"
#include "events/log.h"

namespace vayl_updater {

using namespace vayl_db::updater;

error::Result<UpdateStatusRow> update_request_status(vayl_db::Connection& database,
                                                     const uuid::Uuid& request_id,
                                                     StatusUpdate update) {
  auto previous = TRY(latest_status(database, request_id));
  if (!previous)
    return std::unexpected("no previous status row found for request " + request_id.to_text());
  TRY(append_status(database, {.request_id = request_id,
                               .status = update.status,
                               .target_version = previous->target_version,
                               .rollback_version = previous->rollback_version,
                               .installer_path = previous->installer_path,
                               .error = update.error,
                               .error_detail = std::move(update.error_detail),
                               .timestamp = now()}));
  TRY(notify_status_change());
  LOG_INFO("Status -> {}", to_debug(update.status));
  return *std::move(previous);
}

error::Result<> record_status(vayl_db::Connection& database, const UpdateRequestRow& request,
                              StatusUpdate update, std::string installer_path) {
  if (installer_path.empty() && update_request_status(database, request.request_id, update))
    return {};
  TRY(append_status(database, {.request_id = request.request_id,
                               .status = update.status,
                               .target_version = request.target_version,
                               .rollback_version = request.rollback_version,
                               .installer_path = std::move(installer_path),
                               .error = update.error,
                               .error_detail = std::move(update.error_detail),
                               .timestamp = now()}));
  TRY(notify_status_change());
  return {};
}

}  // namespace vayl_updater
