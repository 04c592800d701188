#pragma once

#include <memory>
#include <string>

#include "fs/file.h"
#include "qlog/sink.h"

namespace qlog {

std::string qlog_file_name(Text id);  // "<id>.sqlog"

inline constexpr std::uint64_t largest_trace = 256 << 20;  // of a file, unless the caller says more

// Writes a trace to a file, in whole records: as soon as `buffer_size` bytes have gathered, and
// when the log is finished. Records that cannot be written are lost. The trace ends before it has
// more than `most_bytes`.
class QlogWriterSink final : public QlogSink {
 public:
  explicit QlogWriterSink(fs::File file, std::size_t buffer_size = 0,
                          std::uint64_t most_bytes = largest_trace)
      : file_(std::move(file)), buffer_size_(buffer_size), room_(most_bytes) {}

  Result start_log(const QlogSeq& header) override;
  Result add_event(const Event& event, json::Layout layout) override;
  Result add_json_event(const JsonEvent& event, json::Layout layout) override;
  Result finish_log() override;
  bool should_log(EventType) const override { return !is_full_; }

 private:
  Result write_if_full() { return records_.size() >= buffer_size_ ? write() : Result(); }
  Result write();

  fs::File file_;
  std::size_t buffer_size_;
  std::uint64_t room_;
  bool is_full_ = false;
  RecordBuffer records_;
};

// Empties a file that exists, and follows no link.
error::IoResult<std::unique_ptr<QlogSink>> make_qlog_writer_from_path(
    const std::string& path, std::size_t buffer_size = 0, std::uint64_t most_bytes = largest_trace);

}  // namespace qlog
