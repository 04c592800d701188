#pragma once

#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "fs/temporary_file.h"

namespace feedback {

// A new folder with the client's logs, which only this user can open. It goes with this object
// unless it is kept.
class DebugBundle {
 public:
  // Runs vayl-diag, which takes about a minute. What cannot be had is left out; nothing when there
  // is no place for a folder.
  static async::Task<std::optional<DebugBundle>> collect();

  const std::vector<std::string>& files() const { return files_; }  // their paths
  std::string archive() const;  // the path of what vayl-diag writes, if it succeeds
  // Unpacks the logs for a person and gives their folder, which stays until a later bundle finds it
  // an hour old. Nothing when there is no archive or it is damaged. Blocks.
  std::optional<std::string> unpack_for_viewing() &&;

 private:
  explicit DebugBundle(fs::TemporaryDirectory folder) : folder_(std::move(folder)) {}
  static std::optional<DebugBundle> create();

  fs::TemporaryDirectory folder_;
  std::vector<std::string> files_;
};

}  // namespace feedback
