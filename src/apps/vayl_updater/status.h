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

// Adds a status and tells the daemon. The path of the package stays that of the status before,
// unless there is a new one.
error::Result<> record_status(vayl_db::Connection& database,
                              const vayl_db::updater::UpdateRequestRow& request,
                              StatusUpdate update,
                              std::optional<std::string> installer_path = std::nullopt);

}  // namespace vayl_updater
