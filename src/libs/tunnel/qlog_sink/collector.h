// The connection log that is always kept: its latest records lie in a ring on disk, and become a
// trace when the log ends or somebody asks.
//
//   QlogCollectorHandle collector(max_bytes);
//   connection.set_qlog_sink_with_level(collector.create_sink(id), ...);
//   auto path = co_await collector.flush(id, directory);

#pragma once

#include <memory>
#include <string>

#include "async/task.h"
#include "qlog/sink.h"

namespace qlog_sink {

class Inbox;

// A thread does all work on files, in the order in which it was asked for, and ends when the last
// handle and sink have gone and it has caught up. Copies are the same collector, for any thread.
class QlogCollectorHandle {
 public:
  // So many events may wait for the thread. Further ones are counted, and snapshots tell of them.
  static constexpr std::size_t most_pending = 8192;

  explicit QlogCollectorHandle(std::size_t max_bytes);

  // The sink never waits for the disk. Use one at a time: starting its log empties the ring, and
  // finishing it leaves the final snapshot in the directory of connection logs.
  std::unique_ptr<qlog::QlogSink> create_sink(std::string id) const;
  // Writes a snapshot of all that was logged before, and tells its path.
  async::Task<error::IoResult<std::string>> flush(std::string id, std::string directory) const;

 private:
  std::shared_ptr<Inbox> inbox_;  // the last of these closes it
};

}  // namespace qlog_sink
