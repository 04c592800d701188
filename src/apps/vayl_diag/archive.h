#pragma once

#include <memory>
#include <string>

#include "async/task.h"
#include "diagnostic_provider/log_item.h"
#include "fs/temporary_file.h"
#include "zip/writer.h"

namespace vayl_diag {

// Files and folders for the top level of the archive, by their names.
using Entries = diagnostic_provider::Directory;

// The archive while it is written, entry by entry, to a file that only its owner can read. For one
// task, which waits for each call. Dropping it removes the file.
class Archive {
 public:
  using Time = zip::Writer::Time;

  // Every entry of the archive gets the time `modified`.
  static async::Task<fs::Result<Archive>> create(std::string directory, Time modified);
  Archive(Archive&&) = default;
  ~Archive();

  // Adding fails only when nothing more can be written, as on a full disk.
  async::Task<fs::Result<>> add(std::string name, diagnostic_provider::LogItem item);
  async::Task<fs::Result<>> add(Entries entries);

  // Copies the entry at which another archive stands, and makes the folders above it. Fails also
  // when that entry is damaged or longer, and is cut short then.
  async::Task<fs::Result<>> copy(std::string name, std::shared_ptr<zip::Reader> entry,
                                 std::uint64_t longest);

  async::Task<fs::Result<fs::TemporaryFile>> finish() &&;

 private:
  struct State;
  explicit Archive(std::shared_ptr<State> state) : state_(std::move(state)) {}
  static async::Task<fs::Result<fs::TemporaryFile>> finish(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;  // shared with the thread that writes an entry
};

}  // namespace vayl_diag
