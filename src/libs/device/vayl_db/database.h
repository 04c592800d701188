#pragma once

#include <memory>
#include <utility>

#include "async/blocking.h"
#include "async/task.h"
#include "error/try.h"
#include "paths/paths.h"
#include "vayl_db/connection.h"

namespace vayl_db {

// The daemon's database for tasks, which must not block while the updater writes. Each call runs on
// the blocking pool. Copies share the connection, so only one task at a time may use them.
//
//   auto database = CO_TRY(co_await Database::open());
//   auto rows = CO_TRY(co_await database.run(tpm_keys::list_expired, cutoff));
class Database {
 public:
  static async::Task<error::Result<Database>> open() {
    auto opened = co_await async::blocking([] { return vayl_db::open(paths::vayl_db_path()); });
    co_return Database(CO_TRY(std::move(opened), "failed to open vayl.db"));
  }

  // Completes with the result of `work(connection, arguments...)`.
  auto run(auto work, auto... arguments) const {
    return async::blocking(
        [=, connection = connection_] { return work(*connection, arguments...); });
  }

 private:
  explicit Database(Connection connection)
      : connection_(std::make_shared<Connection>(std::move(connection))) {}

  std::shared_ptr<Connection> connection_;
};

}  // namespace vayl_db
