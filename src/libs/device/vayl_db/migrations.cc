#include "vayl_db/migrations.h"

#include <algorithm>
#include <array>

#include "error/try.h"
#include "events/log.h"
#include "vayl_db/connection.h"

namespace vayl_db {

namespace {

// A file's user_version says how many of these it has had. Only ever add to the end.
constexpr std::array migrations = {
    R"(CREATE TABLE IF NOT EXISTS update_request (
         id TEXT PRIMARY KEY CHECK (id = 'current'),
         request_id TEXT NOT NULL,
         action TEXT NOT NULL,
         target_version TEXT NOT NULL,
         rollback_version TEXT NOT NULL,
         public_key TEXT NOT NULL,
         created_at INTEGER NOT NULL,
         updated_at INTEGER NOT NULL);
       CREATE TABLE IF NOT EXISTS update_status (
         id INTEGER PRIMARY KEY AUTOINCREMENT,
         request_id TEXT NOT NULL,
         status TEXT NOT NULL,
         target_version TEXT NOT NULL,
         rollback_version TEXT NOT NULL,
         installer_path TEXT NOT NULL,
         error TEXT,
         error_detail TEXT,
         timestamp INTEGER NOT NULL);
       CREATE INDEX IF NOT EXISTS idx_status_request_id ON update_status (request_id, id))",
    R"(CREATE TABLE IF NOT EXISTS tpm_keys (
         key_id TEXT PRIMARY KEY,
         registration_id TEXT,
         removed_time INTEGER))",
    R"(CREATE TABLE IF NOT EXISTS uninstall_protection_grace_windows (
         source TEXT PRIMARY KEY,
         opened_at INTEGER NOT NULL,
         expires_at INTEGER NOT NULL))",
    R"(CREATE TABLE IF NOT EXISTS packet_tunnel_retirement (
         id TEXT PRIMARY KEY CHECK (id = 'current'),
         retired_at INTEGER NOT NULL))",
    R"(CREATE TABLE IF NOT EXISTS vnet_selections (
         registration_id TEXT PRIMARY KEY,
         vnet_id TEXT NOT NULL))",
};

// After a failure the transaction is left open, and goes with the connection.
error::Result<> migrate(Connection database) {
  auto version = TRY(TRY(database.query("PRAGMA user_version")).at(0).integer("user_version"));
  if (version > std::ssize(migrations)) {
    LOG_WARN_TO("vayl_db::connection", "Database schema is newer than this binary knows about.");
  }
  if (version >= std::ssize(migrations)) return {};

  TRY(database.execute("BEGIN IMMEDIATE"));
  for (auto next = std::max<std::int64_t>(version, 0); next < std::ssize(migrations); ++next) {
    TRY(database.execute_batch(migrations[next]));
  }
  TRY(database.execute("PRAGMA user_version = " + std::to_string(migrations.size())));
  return database.execute("COMMIT");
}

}  // namespace

error::Result<> run_migrations(const std::string& path) {
  auto database = TRY(open(path));
  TRY(migrate(std::move(database)), "failed to run database migrations");
  return {};
}

}  // namespace vayl_db
