#pragma once

#include <string>

#include "fs/result.h"
#include "platform/descriptor.h"

namespace fs {

// Holds a lock among processes; dropping it, or the end of the process, releases the lock.
class ExclusiveFileLock {
 public:
  explicit ExclusiveFileLock(platform::Descriptor locked) : descriptor_(std::move(locked)) {}

 private:
  platform::Descriptor descriptor_;
};

// Makes the lock file and its directory if they are missing, and waits until nobody else has the
// lock.
Result<ExclusiveFileLock> lock_exclusive_blocking(const std::string& path);
// Fails as "would block" when somebody has the lock.
Result<ExclusiveFileLock> try_lock_exclusive(const std::string& path);

}  // namespace fs
