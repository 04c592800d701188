// The statuses of a request, of which the daemon reads the newest.

#pragma once

#include <optional>
#include <string>

#include "vayl_db/updater.h"

namespace vayl_updater {

struct StatusUpdate {
  vayl_db::updater::UpdateStatus status;
  std::optional<vayl_db::updater::UpdateError> error;
  std::optional<std::string> error_detail;
};

// Adds a status that repeats the rest of the one before, and returns that one.
error::Result<vayl_db::updater::UpdateStatusRow> update_request_status(
    vayl_db::Connection& database, const uuid::Uuid& request_id, StatusUpdate update);

// The same for a request that may not have a status yet.
error::Result<> record_status(vayl_db::Connection& database,
                              const vayl_db::updater::UpdateRequestRow& request,
                              StatusUpdate update, std::string installer_path = "");

}  // namespace vayl_updater
