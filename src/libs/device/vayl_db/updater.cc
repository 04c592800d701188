/*
 * Keeps the update request in a single row with the id 'current' and the progress of updates as a
 * growing list of status rows. A request is created with the action 'download', may be advanced to
 * 'install' or turned to 'cancel', and stays until clear_request deletes it. The functions that
 * change the tables do not touch the sentinel files, so the caller has to call the matching notify
 * function once the change is stored. Enumerations are stored as the words described below and
 * parsed again on reading.
 */
#include "vayl_db/updater.h"

#include <sys/stat.h>

#include "async/time.h"
#include "error/try.h"
#include "fs/atomic_write.h"
#include "paths/paths.h"
#include "record/describe.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace vayl_db::updater {

// The statements in create_request, advance_to_install and cancel_request spell these words out,
// so a word changed here must be changed there too, and rows stored with the old word could no
// longer be read.
DESCRIBE_ENUMERATION(UpdateAction) {
  enumeration.value<UpdateAction::Download>("download");
  enumeration.value<UpdateAction::Install>("install");
  enumeration.value<UpdateAction::Cancel>("cancel");
}

// failed_requests names 'installing', 'error' and 'completed' in its SQL; keep them the same
// there.
DESCRIBE_ENUMERATION(UpdateStatus) {
  enumeration.value<UpdateStatus::Downloading>("downloading");
  enumeration.value<UpdateStatus::Downloaded>("downloaded");
  enumeration.value<UpdateStatus::Installing>("installing");
  enumeration.value<UpdateStatus::Verifying>("verifying");
  enumeration.value<UpdateStatus::Completed>("completed");
  enumeration.value<UpdateStatus::Error>("error");
  enumeration.value<UpdateStatus::Cancelled>("cancelled");
}

// failed_requests names 'download_failed' and 'timeout' in its SQL, to leave them out of the
// count.
DESCRIBE_ENUMERATION(UpdateError) {
  using enum UpdateError;
  enumeration.value<DownloadFailed>("download_failed");
  enumeration.value<SignatureInvalid>("signature_invalid");
  enumeration.value<InstallerFailed>("installer_failed");
  enumeration.value<PostInstallVersionMismatch>("post_install_version_mismatch");
  enumeration.value<PostInstallVaylMissing>("post_install_vayl_missing");
  enumeration.value<Timeout>("timeout");
  enumeration.value<PreInstallTeardownFailed>("pre_install_teardown_failed");
}

DESCRIBE_RECORD(UpdateRequestRow) {
  record.field("request_id", request_id);
  record.field("action", action);
  record.field("target_version", target_version);
  record.field("rollback_version", rollback_version);
  record.field("public_key", public_key);
  record.field("created_at", created_at);
  record.field("updated_at", updated_at);
}

DESCRIBE_RECORD(UpdateStatusRow) {
  record.field("id", id);
  record.field("request_id", request_id);
  record.field("status", status);
  record.field("target_version", target_version);
  record.field("rollback_version", rollback_version);
  record.field("installer_path", installer_path);
  record.field("error", error);
  record.field("error_detail", error_detail);
  record.field("timestamp", timestamp);
}

// Rounds down to a whole second: 10.9 becomes 10.
std::int64_t now() {
  return std::chrono::floor<std::chrono::seconds>(async::wall_now()).time_since_epoch().count();
}

namespace {

// In seconds, like the timestamps: 2,592,000.
constexpr std::int64_t oldest_status = 30 * 24 * 3600;
constexpr std::int64_t most_statuses = 100;

// Enumerations are looked up by their described words, other types by their own from_text. An
// unknown word is an error that names the column, not a default value.
template <class T>
error::Result<T> parsed(const Row& row, const std::string& column) {
  auto word = TRY(row.text(column));
  if constexpr (std::is_enum_v<T>) {
    if (auto value = record::from_text<T>(word)) return *value;
  } else {
    if (auto value = T::from_text(word)) return *value;
  }
  return std::unexpected("invalid value of column `" + column + "`: " + text::quoted(word));
}

error::Result<UpdateStatusRow> read_status(const Row& row) {
  UpdateStatusRow status;
  status.id = TRY(row.integer("id"));
  status.request_id = TRY(parsed<uuid::Uuid>(row, "request_id"));
  status.status = TRY(parsed<UpdateStatus>(row, "status"));
  status.target_version = TRY(row.text("target_version"));
  status.rollback_version = TRY(row.text("rollback_version"));
  status.installer_path = TRY(row.text("installer_path"));
  // The column is looked at first because `parsed` requires a text, and a status without an error
  // has none.
  if (TRY(row.optional_text("error"))) status.error = TRY(parsed<UpdateError>(row, "error"));
  status.error_detail = TRY(row.optional_text("error_detail"));
  status.timestamp = TRY(row.integer("timestamp"));
  return status;
}

// Sorted by id and not by timestamp, so the newest row comes first even if the clock was set back
// between two rows. The text ends so that latest_status can add its LIMIT.
const std::string statuses_of_request =
    "SELECT id, request_id, status, target_version, rollback_version, installer_path, error, "
    "error_detail, timestamp FROM update_status WHERE request_id = ?1 ORDER BY id DESC";

}  // namespace

// A plain INSERT with a fixed id: a second request collides with the first instead of replacing
// it. ?5 is used twice, so both times start out equal.
error::Result<> create_request(Connection& database, const uuid::Uuid& request_id,
                               const std::string& target_version,
                               const std::string& rollback_version, const std::string& public_key) {
  return database.execute(
      "INSERT INTO update_request (id, request_id, action, target_version, rollback_version, "
      "public_key, created_at, updated_at) VALUES ('current', ?1, 'download', ?2, ?3, ?4, ?5, ?5)",
      {request_id.to_text(), target_version, rollback_version, public_key, now()});
}

// Takes no request id and does not look at the previous action, so the caller must know that the
// current request is the one it means.
error::Result<> advance_to_install(Connection& database) {
  return database.execute(
      "UPDATE update_request SET action = 'install', updated_at = ?1 WHERE id = 'current'",
      {now()});
}

// The id must match, so that a late cancellation of an earlier request does not hit its successor.
// The row stays, with the action 'cancel', for the updater to read.
error::Result<> cancel_request(Connection& database, const uuid::Uuid& request_id) {
  return database.execute(
      "UPDATE update_request SET action = 'cancel', updated_at = ?1 "
      "WHERE id = 'current' AND request_id = ?2",
      {now(), request_id.to_text()});
}

error::Result<> clear_request(Connection& database) {
  return database.execute("DELETE FROM update_request WHERE id = 'current'");
}

// No request is a normal result, an empty optional; a row that cannot be parsed is an error.
error::Result<std::optional<UpdateRequestRow>> read_request(Connection& database) {
  auto rows = TRY(database.query(
      "SELECT request_id, action, target_version, rollback_version, public_key, created_at, "
      "updated_at FROM update_request WHERE id = 'current'"));
  if (rows.empty()) return std::nullopt;
  const Row& row = rows.front();
  UpdateRequestRow request;
  request.request_id = TRY(parsed<uuid::Uuid>(row, "request_id"));
  request.action = TRY(parsed<UpdateAction>(row, "action"));
  request.target_version = TRY(row.text("target_version"));
  request.rollback_version = TRY(row.text("rollback_version"));
  request.public_key = TRY(row.text("public_key"));
  request.created_at = TRY(row.integer("created_at"));
  request.updated_at = TRY(row.integer("updated_at"));
  return request;
}

error::Result<std::optional<UpdateStatusRow>> latest_status(Connection& database,
                                                            const uuid::Uuid& request_id) {
  auto rows = TRY(database.query(statuses_of_request + " LIMIT 1", {request_id.to_text()}));
  if (rows.empty()) return std::nullopt;
  return TRY(read_status(rows.front()));
}

error::Result<std::vector<UpdateStatusRow>> status_history(Connection& database,
                                                           const uuid::Uuid& request_id) {
  auto rows = TRY(database.query(statuses_of_request, {request_id.to_text()}));
  std::vector<UpdateStatusRow> history;
  for (const Row& row : rows) history.push_back(TRY(read_status(row)));
  return history;
}

std::string installation_lock_path() {
  return paths::updater_data_dir() + "/updater-installing.lock";
}

// lstat does not follow links, so even a link that leads nowhere counts as a lock.
bool installation_lock_exists() {
  struct stat lock;
  return ::lstat(installation_lock_path().c_str(), &lock) == 0;
}

// Two calls within one second write the same text, so a watcher has to react to the write and not
// to a difference in the contents.
error::IoResult<> notify_request_change() {
  return fs::atomic_write_with(paths::updater_request_sentinel_path(), std::to_string(now()));
}

// Counts the requests that ended with an error, and those that reached the installation and still
// did not bring the version.
error::Result<FailedRequests> failed_requests(Connection& database,
                                              const std::string& target_version) {
  // The subquery finds the last completion of another version, or 0, and only later rows count.
  // CASE gives NULL for the excluded errors, which COUNT skips; COALESCE is needed because NULL
  // NOT IN (...) is NULL and would drop 'installing' rows, which have no error. Example for 2.0:
  // row 5 completes 1.9, rows 6 and 7 are 'installing' and 'installer_failed' of request A, row 8
  // is 'timeout' of request B. DISTINCT makes the count 1, for A alone, while `last` also
  // considers row 8.
  auto rows = TRY(database.query(
      "SELECT COUNT(DISTINCT CASE WHEN COALESCE(error, '') NOT IN ('download_failed', 'timeout') "
      "THEN request_id END) AS count, "
      "COALESCE(MAX(CASE WHEN timestamp <= ?2 THEN timestamp END), 0) AS last "
      "FROM update_status WHERE target_version = ?1 AND status IN ('installing', 'error') AND id > "
      "(SELECT COALESCE(MAX(id), 0) FROM update_status "
      "WHERE status = 'completed' AND target_version <> ?1)",
      {target_version, now()}));
  // Without GROUP BY the query yields one row even if nothing matches, with 0 in both columns;
  // this only guards front().
  if (rows.empty()) return FailedRequests();
  return FailedRequests{TRY(rows.front().integer("count")), TRY(rows.front().integer("last"))};
}

error::Result<> append_status(Connection& database, const AppendStatusParams& params) {
  // A path may hold arbitrary bytes, but the column holds text. Checking first means that a bad
  // path adds no row.
  if (!text::is_utf8(params.installer_path)) {
    return std::unexpected(error::Error("path contains invalid UTF-8 characters")
                               .context("failed to serialize status params"));
  }
  auto word = [](UpdateError error) { return std::string(record::text_of(error)); };
  // The id is left to the database, and the time is the caller's, not now().
  return database.execute(
      "INSERT INTO update_status (request_id, status, target_version, rollback_version, "
      "installer_path, error, error_detail, timestamp) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)",
      {params.request_id.to_text(), std::string(record::text_of(params.status)),
       params.target_version, params.rollback_version, params.installer_path,
       or_null(params.error.transform(word)), or_null(params.error_detail), params.timestamp});
}

// Begins its own transaction, so it must not be called inside another one.
error::Result<std::uint64_t> prune_status(Connection& database) {
  // A lambda, so that a TRY in it leaves only the lambda and the ROLLBACK below still runs.
  auto delete_rows = [&]() -> error::Result<std::uint64_t> {
    auto old = TRY(database.query("DELETE FROM update_status WHERE timestamp < ?1 RETURNING id",
                                  {now() - oldest_status}));
    // Runs on what the first deletion left. Of 130 rows with 20 too old, 110 remain, 10 more go,
    // and the result is 30. RETURNING yields one row for each deleted one, which gives the counts.
    auto surplus =
        TRY(database.query("DELETE FROM update_status WHERE id NOT IN "
                           "(SELECT id FROM update_status ORDER BY id DESC LIMIT ?1) RETURNING id",
                           {most_statuses}));
    return old.size() + surplus.size();
  };
  TRY(database.execute("BEGIN"), "failed to begin prune transaction");
  auto deleted = delete_rows();
  // After a failed deletion this holds a success, so the TRY below passes and the last line
  // returns the error of the deletion itself.
  auto committed = deleted ? database.execute("COMMIT") : error::Result<>();
  // A failed COMMIT can leave the transaction open, which would make the next BEGIN fail. The
  // result of the ROLLBACK is dropped in favour of the first error.
  if (!deleted || !committed) std::ignore = database.execute("ROLLBACK");
  TRY(std::move(committed), "failed to commit prune transaction");
  return deleted;
}

error::IoResult<> notify_status_change() {
  return fs::atomic_write_with(paths::updater_status_sentinel_path(), std::to_string(now()));
}

}  // namespace vayl_db::updater
