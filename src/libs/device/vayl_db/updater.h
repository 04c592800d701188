// How the daemon and the updater agree on an update. The daemon owns the one request; the updater
// adds a status row for each step. After a change each rewrites a sentinel file that the other
// watches. Times are Unix seconds.

#pragma once

#include "error/io_error.h"
#include "record/record.h"
#include "uuid/identifier.h"
#include "vayl_db/connection.h"

namespace vayl_db::updater {

enum class UpdateAction : std::uint8_t { Download, Install, Cancel };
ENUMERATION(UpdateAction);

enum class UpdateStatus : std::uint8_t {
  Downloading,
  Downloaded,
  Installing,
  Verifying,
  Completed,
  Error,
  Cancelled,
};
ENUMERATION(UpdateStatus);

enum class UpdateError : std::uint8_t {
  DownloadFailed,
  SignatureInvalid,
  InstallerFailed,
  PostInstallVersionMismatch,
  PostInstallVaylMissing,
  Timeout,
  PreInstallTeardownFailed,
};
ENUMERATION(UpdateError);

struct UpdateRequestRow {
  uuid::Uuid request_id;
  UpdateAction action = UpdateAction::Download;
  std::string target_version;
  std::string rollback_version;
  std::string public_key;  // verifies the signature of the package
  std::int64_t created_at = 0;
  std::int64_t updated_at = 0;
  RECORD(UpdateRequestRow);
};

struct UpdateStatusRow {
  std::int64_t id = 0;  // grows with each row
  uuid::Uuid request_id;
  UpdateStatus status = UpdateStatus::Downloading;
  std::string target_version;
  std::string rollback_version;
  std::string installer_path;
  std::optional<UpdateError> error;
  std::optional<std::string> error_detail;
  std::int64_t timestamp = 0;
  RECORD(UpdateStatusRow);
};

// Fails while there is a request. The next three functions succeed even if there is no request.
error::Result<> create_request(Connection& database, const uuid::Uuid& request_id,
                               const std::string& target_version,
                               const std::string& rollback_version, const std::string& public_key);
error::Result<> advance_to_install(Connection& database);
error::Result<> cancel_request(Connection& database, const uuid::Uuid& request_id);
error::Result<> clear_request(Connection& database);
error::Result<std::optional<UpdateRequestRow>> read_request(Connection& database);

error::Result<std::optional<UpdateStatusRow>> latest_status(Connection& database,
                                                            const uuid::Uuid& request_id);
// The newest first.
error::Result<std::vector<UpdateStatusRow>> status_history(Connection& database,
                                                           const uuid::Uuid& request_id);

// The requests for a version that have not brought it, since another version was installed.
struct FailedRequests {
  // Without those that ended before there was a package, or an order to install it: the network may
  // be at fault, or the Mac has slept.
  std::int64_t count = 0;
  // When any of them last had a status, or 0 when there is none. Times in the future are left out:
  // the clock was ahead then, and may have been for years.
  std::int64_t last = 0;
};
error::Result<FailedRequests> failed_requests(Connection& database,
                                              const std::string& target_version);

// A file that exists while a package is being installed. One that a crash has left is removed by
// the updater's next start.
std::string installation_lock_path();
bool installation_lock_exists();

// Makes the updater read the request again.
error::IoResult<> notify_request_change();

// ---- For the updater, the only one that writes statuses ----

struct AppendStatusParams {
  uuid::Uuid request_id;
  UpdateStatus status = UpdateStatus::Downloading;
  std::string target_version;
  std::string rollback_version;
  std::string installer_path;
  std::optional<UpdateError> error;
  std::optional<std::string> error_detail;
  std::int64_t timestamp = 0;
};

std::int64_t now();

error::Result<> append_status(Connection& database, const AppendStatusParams& params);
// Deletes what is older than 30 days, and all but the newest 100. Returns how many rows that were.
error::Result<std::uint64_t> prune_status(Connection& database);
// Makes the daemon read the status.
error::IoResult<> notify_status_change();

}  // namespace vayl_db::updater
