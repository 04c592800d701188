// The database that the daemon shares with the updater. Everything in this module blocks, for up to
// five seconds when another connection is writing, except the Database for tasks (database.h).
//
//   auto retired = co_await async::blocking([]() -> error::Result<bool> {
//     auto database = TRY(vayl_db::open(paths::vayl_db_path()));
//     return vayl_db::packet_tunnel_retirement::is_retired(database);
//   });

#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "error/error.h"

struct sqlite3;

namespace vayl_db {

// The cause in an error's chain when SQLite reported the error.
struct SqliteError {
  int code;  // the primary one, such as SQLITE_BUSY
  std::string message;

  const std::string& to_text() const { return message; }
};

using Null = std::monostate;
using Blob = std::vector<std::uint8_t>;
using Value = std::variant<Null, std::int64_t, double, std::string, Blob>;

template <class T>
Value or_null(const std::optional<T>& value) {
  return value ? Value(*value) : Value();
}

// One row of a result. Reading fails, with the column's name, when it is missing or of another
// type.
class Row {
 public:
  using Columns = std::shared_ptr<const std::vector<std::string>>;
  Row(Columns columns, std::vector<Value> values)
      : columns_(std::move(columns)), values_(std::move(values)) {}

  error::Result<std::string> text(std::string_view column) const;
  error::Result<std::int64_t> integer(std::string_view column) const;
  error::Result<std::optional<std::string>> optional_text(std::string_view column) const;
  error::Result<std::optional<std::int64_t>> optional_integer(std::string_view column) const;

  const std::vector<Value>& values() const { return values_; }

 private:
  template <class T>
  error::Result<T> get(std::string_view column) const;
  template <class T>
  error::Result<std::optional<T>> get_optional(std::string_view column) const;
  const Value* find(std::string_view column) const;

  Columns columns_;
  std::vector<Value> values_;
};

// The rows of a statement, up to the first that could not be read.
struct Scan {
  Row::Columns columns;
  std::vector<Row> rows;
  std::optional<SqliteError> failure;  // why there are no more
};

// Used by one thread at a time; keeps the statements that it has prepared. Dropping it closes it,
// and rolls back a transaction that is open.
class Connection {
 public:
  using Parameters = std::initializer_list<Value>;  // ?1, ?2, ...

  explicit Connection(sqlite3* database);  // takes it over
  Connection(Connection&&) noexcept;
  Connection& operator=(Connection&&) noexcept;
  ~Connection();

  error::Result<> execute(const std::string& statement, Parameters parameters = {});
  error::Result<std::vector<Row>> query(const std::string& statement, Parameters parameters = {});
  // Fails only when the statement cannot be started.
  error::Result<Scan> scan(const std::string& statement, Parameters parameters = {});
  error::Result<> execute_batch(const char* statements);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Creates a file that is missing. Only root can read it, nor any that stands beside it.
error::Result<Connection> open(const std::string& path);
error::Result<Connection> open_readonly(const std::string& path);

}  // namespace vayl_db
