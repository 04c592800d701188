#include "vayl_db/connection.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>

#include "error/try.h"

namespace vayl_db {

namespace {

struct Release {
  void operator()(sqlite3* database) const { sqlite3_close(database); }
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};

SqliteError last_error(sqlite3* database) {
  return {sqlite3_errcode(database), sqlite3_errmsg(database)};
}

int bind(sqlite3_stmt* statement, int place, const Value& value) {
  if (auto* integer = std::get_if<std::int64_t>(&value)) {
    return sqlite3_bind_int64(statement, place, *integer);
  }
  if (auto* real = std::get_if<double>(&value)) return sqlite3_bind_double(statement, place, *real);
  if (auto* text = std::get_if<std::string>(&value)) {
    return sqlite3_bind_text64(statement, place, text->data(), text->size(), SQLITE_TRANSIENT,
                               SQLITE_UTF8);
  }
  if (auto* blob = std::get_if<Blob>(&value)) {
    if (blob->empty()) return sqlite3_bind_zeroblob(statement, place, 0);
    return sqlite3_bind_blob64(statement, place, blob->data(), blob->size(), SQLITE_TRANSIENT);
  }
  return sqlite3_bind_null(statement, place);
}

Value read_column(sqlite3_stmt* statement, int column) {
  int type = sqlite3_column_type(statement, column);
  if (type == SQLITE_NULL) return Null();
  if (type == SQLITE_INTEGER) return std::int64_t{sqlite3_column_int64(statement, column)};
  if (type == SQLITE_FLOAT) return sqlite3_column_double(statement, column);
  const auto* bytes = static_cast<const std::uint8_t*>(sqlite3_column_blob(statement, column));
  const auto* end = bytes + sqlite3_column_bytes(statement, column);
  return type == SQLITE_TEXT ? Value(std::string(bytes, end)) : Value(Blob(bytes, end));
}

Row::Columns column_names(sqlite3_stmt* statement) {
  auto names = std::make_shared<std::vector<std::string>>();
  for (int column = 0; column < sqlite3_column_count(statement); ++column) {
    names->emplace_back(sqlite3_column_name(statement, column));
  }
  return names;
}

// Whoever can read one of the files can lock it, and keep every writer out. Files that exist are
// not opened for this: closing one would release the locks that this process has on it.
error::Result<> make_private(const std::string& path) {
  int created = ::open(path.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
  if (created >= 0) ::close(created);
  for (const char* suffix : {"", "-wal", "-shm"}) {
    // The target of a link is left alone.
    if (::fchmodat(AT_FDCWD, (path + suffix).c_str(), 0600, AT_SYMLINK_NOFOLLOW) != 0 &&
        errno != ENOENT && errno != EOPNOTSUPP)
      return std::unexpected(std::error_code(errno, std::generic_category()));
  }
  return {};
}

error::Result<Connection> open_with(const std::string& path, int flags) {
  sqlite3* database = nullptr;
  int opened = sqlite3_open_v2(path.c_str(), &database, flags, nullptr);
  Connection connection(database);
  if (opened != SQLITE_OK) {
    return std::unexpected(
        error::Error(last_error(database)).context("failed to open database at " + path));
  }
  // Before any statement: the change of the journal mode needs a lock too.
  sqlite3_busy_timeout(database, 5000);
  return connection;
}

}  // namespace

const Value* Row::find(std::string_view column) const {
  auto name = std::ranges::find(*columns_, column);
  return name == columns_->end() ? nullptr : &values_[name - columns_->begin()];
}

template <class T>
error::Result<T> Row::get(std::string_view column) const {
  const Value* value = find(column);
  if (!value) return std::unexpected(fmt::format("missing column `{}`", column));
  if (auto* typed = std::get_if<T>(value)) return *typed;
  return std::unexpected(fmt::format("invalid type of column `{}`", column));
}

template <class T>
error::Result<std::optional<T>> Row::get_optional(std::string_view column) const {
  const Value* value = find(column);
  if (value && std::holds_alternative<Null>(*value)) return std::nullopt;
  return TRY(get<T>(column));
}

error::Result<std::string> Row::text(std::string_view column) const {
  return get<std::string>(column);
}

error::Result<std::int64_t> Row::integer(std::string_view column) const {
  return get<std::int64_t>(column);
}

error::Result<std::optional<std::string>> Row::optional_text(std::string_view column) const {
  return get_optional<std::string>(column);
}

error::Result<std::optional<std::int64_t>> Row::optional_integer(std::string_view column) const {
  return get_optional<std::int64_t>(column);
}

struct Connection::State {
  std::unique_ptr<sqlite3, Release> database;
  std::map<std::string, std::unique_ptr<sqlite3_stmt, Release>> statements;  // these go first

  error::Result<sqlite3_stmt*> prepare(const std::string& text, Parameters parameters) {
    auto& statement = statements[text];
    if (!statement) {
      sqlite3_stmt* prepared = nullptr;
      if (sqlite3_prepare_v2(database.get(), text.c_str(), -1, &prepared, nullptr) != SQLITE_OK) {
        return std::unexpected(last_error(database.get()));
      }
      statement.reset(prepared);
    }
    int needed = sqlite3_bind_parameter_count(statement.get());
    if (std::cmp_not_equal(needed, parameters.size())) {
      return std::unexpected(
          fmt::format("the statement takes {} parameters, not {}", needed, parameters.size()));
    }
    for (int place = 1; const Value& value : parameters) {
      if (bind(statement.get(), place++, value) != SQLITE_OK) {
        return std::unexpected(last_error(database.get()));
      }
    }
    return statement.get();
  }
};

Connection::Connection(sqlite3* database) : state_(std::make_unique<State>()) {
  state_->database.reset(database);
}
Connection::Connection(Connection&&) noexcept = default;
Connection& Connection::operator=(Connection&&) noexcept = default;
Connection::~Connection() = default;

error::Result<Scan> Connection::scan(const std::string& statement, Parameters parameters) {
  sqlite3_stmt* prepared = TRY(state_->prepare(statement, parameters));
  // The first step prepares the statement anew, perhaps with other columns, if the schema changed.
  int stepped = sqlite3_step(prepared);
  Scan result{.columns = column_names(prepared)};
  for (; stepped == SQLITE_ROW; stepped = sqlite3_step(prepared)) {
    std::vector<Value> values;
    for (int column = 0; column < sqlite3_column_count(prepared); ++column) {
      values.push_back(read_column(prepared, column));
    }
    result.rows.emplace_back(result.columns, std::move(values));
  }
  if (stepped != SQLITE_DONE) result.failure = last_error(state_->database.get());
  sqlite3_reset(prepared);
  return result;
}

error::Result<std::vector<Row>> Connection::query(const std::string& statement,
                                                  Parameters parameters) {
  Scan result = TRY(scan(statement, parameters));
  if (result.failure) return std::unexpected(*result.failure);
  return std::move(result.rows);
}

error::Result<> Connection::execute(const std::string& statement, Parameters parameters) {
  TRY(query(statement, parameters));
  return {};
}

error::Result<> Connection::execute_batch(const char* statements) {
  sqlite3* database = state_->database.get();
  if (sqlite3_exec(database, statements, nullptr, nullptr, nullptr) != SQLITE_OK) {
    return std::unexpected(last_error(database));
  }
  return {};
}

error::Result<Connection> open(const std::string& path) {
  TRY(make_private(path), "failed to restrict access to the database at " + path);
  auto connection = TRY(open_with(
      path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX));
  TRY(connection.execute_batch("PRAGMA journal_mode = wal; PRAGMA synchronous = NORMAL"));
  return connection;
}

error::Result<Connection> open_readonly(const std::string& path) {
  return open_with(path, SQLITE_OPEN_READONLY);
}

}  // namespace vayl_db
