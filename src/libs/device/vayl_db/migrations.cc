#include "vayl_db/migrations.h"

#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <filesystem>

#include "error/try.h"
#include "events/log.h"
#include "fs/remove.h"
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

// SQLite reads the header when it opens a file, and the rest only when somebody asks for it.
error::Result<> check(const std::string& path) {
  auto database = TRY(open(path));
  auto rows = TRY(database.query("PRAGMA quick_check(1)"));
  if (rows.empty() || rows[0].values().empty()) return {};
  const auto* verdict = std::get_if<std::string>(&rows[0].values()[0]);
  if (!verdict || *verdict == "ok") return {};
  return std::unexpected(SqliteError{SQLITE_CORRUPT, *verdict});
}

error::Result<> check_and_migrate(const std::string& path) {
  TRY(check(path));
  return run_migrations(path);
}

bool is_damaged(const std::string& path, const error::Error& error) {
  std::error_code ignored;
  const auto* sqlite = error.as<SqliteError>();
  return std::filesystem::is_directory(path, ignored) ||
         (sqlite && (sqlite->code == SQLITE_NOTADB || sqlite->code == SQLITE_CORRUPT));
}

}  // namespace

error::Result<> prepare(const std::string& path) {
  auto prepared = check_and_migrate(path);
  if (prepared || !is_damaged(path, prepared.error())) return prepared;
  LOG_ERROR("Beginning a new database, as the old one is damaged").with("error", prepared.error());
  // The other two first: they would spoil the new database.
  for (const char* suffix : {"-wal", "-shm", ""}) {
    auto aside = fs::put_aside(path + suffix);
    if (!aside && aside.error().kind() != error::IoKind::not_found)
      return std::unexpected(error::Error(aside.error()).context("failed to put it aside"));
  }
  return run_migrations(path);
}

error::Result<> run_migrations(const std::string& path) {
  auto database = TRY(open(path));
  TRY(migrate(std::move(database)), "failed to run database migrations");
  return {};
}

}  // namespace vayl_db
