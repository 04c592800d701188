// Hearing that the system has recovered from a failure. Programs with windows then start anew.
//
// On Linux it is told by the file /var/db/platform/recovery/recovered below the root, whenever that
// is written.

#pragma once

#include "platform/directory_watch.h"

namespace platform {

// For one thread at a time.
class RecoveryWatch {
 public:
  static Result<RecoveryWatch> start();

  int descriptor() const { return directory_.descriptor(); }  // readable when there may be one

  // Whether there was one since the last call; never waits. An error ends the watch.
  Result<bool> has_recovered();

 private:
  explicit RecoveryWatch(DirectoryWatch directory) : directory_(std::move(directory)) {}

  DirectoryWatch directory_;
};

}  // namespace platform
