#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "fs/result.h"
#include "vayl_ipc/transient_update.h"

namespace app_bridge {

struct DrainBatch {
  std::vector<vayl_ipc::TransientUpdate> updates;  // in the order of their numbers
  std::size_t consumed = 0;                        // files that were removed
  std::size_t expired = 0;                         // of those, unread ones
  bool has_more = false;
};

// Reads the updates of a daemon that cannot talk to the app: it writes each to a file of the
// directory "transient-updates", named by its number, 00000000000000000042.json. All functions
// block.
class TransientUpdateReader {
 public:
  static constexpr std::size_t largest_batch = 256;

  // Makes the directory if there is none.
  static fs::Result<TransientUpdateReader> open(const std::string& shared_container);

  // Takes the oldest files, and removes those that nobody read for a minute. A file that cannot be
  // removed is read again the next time.
  fs::Result<DrainBatch> drain() const;

 private:
  explicit TransientUpdateReader(std::string directory) : directory_(std::move(directory)) {}
  void take(const std::string& name, DrainBatch& batch) const;

  std::string directory_;
};

}  // namespace app_bridge
