#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "async/task_set.h"
#include "async/time.h"
#include "diagnostic_provider/log_item.h"
#include "privileged_collection/privileged_collection.h"
#include "users/users.h"

namespace privileged_collection {

using diagnostic_provider::Directory;
using diagnostic_provider::LogItem;

// The collections that run. Each gives an entry of the archive, or several. Dropping this ends them
// and their commands.
class Collections {
 public:
  void start(const std::string& entry, async::Task<LogItem> task) {
    start_several(entry, alone(entry, std::move(task)));
  }
  // `name` is for people, who are told of what is missing.
  void start_several(const std::string& name, async::Task<Directory> task) {
    pending_.insert(name);
    tasks_.spawn(name, name, std::move(task));
  }

  using Ended = async::TaskMap<std::string, Directory>::Ended;
  async::Task<Ended> next() {
    auto ended = co_await tasks_.next();
    pending_.erase(ended.key);
    co_return ended;
  }
  const std::set<std::string>& pending() const { return pending_; }

 private:
  static async::Task<Directory> alone(std::string entry, async::Task<LogItem> task) {
    Directory entries;
    entries[entry] = co_await std::move(task);
    co_return entries;
  }

  std::set<std::string> pending_;
  async::TaskMap<std::string, Directory> tasks_;
};

// Starts what concerns the whole computer. Each command ends within the limit.
Collections start_collections(async::Duration limit);

// Adds the names that users have asked for, which only administrators may know.
void start_dns_logs(Collections& collections);

// Adds the packet captures and the like of these users, or of all, for a collector that cannot read
// them itself.
void start_captures(Collections& collections, Scope scope);

// Appends the id to the names of accounts that would otherwise share one in the archive.
void handle_duplicate_sanitized_usernames(std::vector<users::User>& users);

}  // namespace privileged_collection
