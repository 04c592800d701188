#include "vayl_db/copy.h"

#include <sqlite3.h>

#include <memory>

#include "vayl_db/connection.h"

namespace vayl_db {

namespace {

constexpr int busy_timeout_ms = 5000;

struct Close {
  void operator()(sqlite3* database) const { sqlite3_close(database); }
};
using Database = std::unique_ptr<sqlite3, Close>;

std::unexpected<error::Error> failure(sqlite3* database) {
  return std::unexpected<error::Error>(
      SqliteError{sqlite3_errcode(database), sqlite3_errmsg(database)});
}

error::Result<Database> open(const char* path, int flags) {
  sqlite3* opened = nullptr;
  int status = sqlite3_open_v2(path, &opened, flags, nullptr);
  Database database(opened);
  if (status != SQLITE_OK) return failure(opened);
  sqlite3_busy_timeout(opened, busy_timeout_ms);
  return database;
}

}  // namespace

error::Result<std::string> copy(const std::string& path) {
  auto source = open(path.c_str(), SQLITE_OPEN_READONLY);
  if (!source) return std::unexpected(source.error());
  auto target = open(":memory:", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
  if (!target) return std::unexpected(target.error());

  auto* backup = sqlite3_backup_init(target->get(), "main", source->get(), "main");
  if (!backup) return failure(target->get());
  sqlite3_backup_step(backup, -1);  // the outcome is told by the next call
  if (sqlite3_backup_finish(backup) != SQLITE_OK) return failure(target->get());

  sqlite3_int64 size = 0;
  std::unique_ptr<unsigned char, decltype(&sqlite3_free)> bytes(
      sqlite3_serialize(target->get(), "main", &size, 0), sqlite3_free);
  if (!bytes) return failure(target->get());
  return std::string(bytes.get(), bytes.get() + size);
}

}  // namespace vayl_db
