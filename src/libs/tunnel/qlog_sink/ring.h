#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "fs/file.h"

namespace qlog_sink {

// The latest records of one trace, in a directory of their own: "qlog.buffer", and before it as
// many full files "qlog.buffer.N" as hold `max_bytes`. No record is split between two. Blocks.
class FileBackedQlogRing {
 public:
  static constexpr std::size_t chunk_size = 1 << 20;  // the record that exceeds it is a file's last

  explicit FileBackedQlogRing(std::size_t max_bytes);

  // Begins anew. After a failure it is as it was.
  fs::Result<> start(std::string directory, std::string header);
  // Takes whole records. They are lost before start(), and while no file can be written.
  void push_records(std::string_view records);
  // A complete trace, "<id>-<label>-<seconds>.sqlog", and its path. One that fails half way stays.
  fs::Result<std::string> write_snapshot_to_dir(std::string_view id, std::string_view label,
                                                const std::string& directory,
                                                std::uint64_t dropped) const;
  void remove_files() const;

 private:
  std::string older_file(std::uint64_t number) const;
  fs::Result<> rotate();
  fs::Result<> open();

  const std::uint64_t most_older_files_;
  std::string directory_;
  std::string header_;
  std::optional<fs::File> current_;  // none before start(), and while none can be made
  std::size_t current_size_ = 0;
  std::uint64_t oldest_ = 0;  // the older files are numbered from here to before `next_`
  std::uint64_t next_ = 0;
};

}  // namespace qlog_sink
