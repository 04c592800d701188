#pragma once

#include <set>
#include <string>
#include <vector>

#include "async/task_set.h"
#include "async/time.h"
#include "diagnostic_provider/log_item.h"
#include "users/users.h"

namespace privileged_collection {

using diagnostic_provider::LogItem;

// The entries that are being collected, by their names in the archive. Dropping it ends the tasks
// and their commands.
class Collections {
 public:
  void start(const std::string& entry, async::Task<LogItem> task) {
    pending_.insert(entry);
    tasks_.spawn(entry, entry, std::move(task));
  }

  using Ended = async::TaskMap<std::string, LogItem>::Ended;
  async::Task<Ended> next() {
    auto ended = co_await tasks_.next();
    pending_.erase(ended.key);
    co_return ended;
  }
  const std::set<std::string>& pending() const { return pending_; }

 private:
  std::set<std::string> pending_;
  async::TaskMap<std::string, LogItem> tasks_;
};

// Starts all of them. Each command ends within the limit.
async::Task<Collections> start_collections(std::vector<users::User> users, async::Duration limit);

// Appends the id to the names of accounts that would otherwise share one in the archive.
void handle_duplicate_sanitized_usernames(std::vector<users::User>& users);

}  // namespace privileged_collection
