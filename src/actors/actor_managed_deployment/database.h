#pragma once

#include <memory>
#include <utility>

#include "async/blocking.h"
#include "async/task.h"
#include "error/try.h"
#include "paths/paths.h"
#include "vayl_db/connection.h"

namespace actor_managed_deployment {

// The database for a task, which must not wait while the updater writes. For one task at a time.
class Database {
 public:
  static async::Task<error::Result<Database>> open() {
    co_return co_await async::blocking([]() -> error::Result<Database> {
      return Database(TRY(vayl_db::open(paths::vayl_db_path()), "failed to open vayl.db"));
    });
  }

  // Calls `work` with the connection, and gives its result.
  template <class F>
  async::Task<std::invoke_result_t<F, vayl_db::Connection&>> run(F work) const {
    co_return co_await async::blocking(
        [connection = connection_, work = std::move(work)] { return work(*connection); });
  }

 private:
  explicit Database(vayl_db::Connection connection)
      : connection_(std::make_shared<vayl_db::Connection>(std::move(connection))) {}

  std::shared_ptr<vayl_db::Connection> connection_;
};

}  // namespace actor_managed_deployment
