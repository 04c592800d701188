#pragma once

#include "async/task.h"

namespace actor_network_extension {

// The database's mark that the packet tunnel is retired, which saves a daemon that never uses it
// from running the app at each start. Failures are logged, and in doubt it is not retired. For one
// task at a time.
class RetirementRecord {
 public:
  async::Task<bool> is_retired();
  async::Task<> record_retired();
  async::Task<> clear();

 private:
  bool stale_ = false;  // a mark that could not be cleared may still be there
};

}  // namespace actor_network_extension
