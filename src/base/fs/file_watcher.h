// Tells its owner when one file is created, modified or removed.
//
//   auto watcher = CO_TRY(fs::FileWatcher::start(path));
//   do {
//     read the file, which may be missing
//     co_await watcher.next_event();
//   } while (true);

#pragma once

#include <optional>
#include <string>

#include "async/descriptor.h"
#include "async/task.h"
#include "async/time.h"
#include "error/error.h"
#include "platform/directory_watch.h"

namespace fs {

// The letter case of the file's name does not matter.
class FileWatcher {
 public:
  enum class MissingDirectory { make, await };

  static error::Result<FileWatcher> start(const std::string& path,
                                          MissingDirectory missing = MissingDirectory::make);

  // Completes when something has happened since the last call completed, or since the start: once,
  // however much it was.
  async::Task<> next_event();

 private:
  FileWatcher(std::string directory, std::string name, platform::DirectoryWatch watch);

  // Fails with operation_would_block when the file is as it was.
  platform::Result<> take_events();

  std::string directory_;
  std::string name_;
  platform::DirectoryWatch watch_;
  async::Descriptor readable_;
  // Set once the watch has failed. Callers may drop their wait for it as often as they like.
  std::optional<async::Instant> restart_at_;
};

}  // namespace fs
