/*
 * Gathers records in memory and writes them to a file in batches. Each add goes through
 * write_if_full(), and finish_log() writes what is left, however little. All output passes through
 * write(), which keeps the size limit.
 */
#include "qlog/writer.h"

#include "error/try.h"
#include "events/log.h"

namespace qlog {

std::string qlog_file_name(Text id) { return std::string(id) + ".sqlog"; }

Result QlogWriterSink::start_log(const QlogSeq& header) {
  records_.add(header);
  return write_if_full();
}

Result QlogWriterSink::add_event(const Event& event, json::Layout layout) {
  records_.add(event, layout);
  return write_if_full();
}

Result QlogWriterSink::add_json_event(const JsonEvent& event, json::Layout layout) {
  records_.add(event, layout);
  return write_if_full();
}

Result QlogWriterSink::finish_log() { return write(); }

Result QlogWriterSink::write() {
  // std::exchange() sets the flag and returns its old value, so the warning comes once. The batch
  // that would not fit is dropped whole, which leaves no partial record.
  if (records_.size() > room_ && !std::exchange(is_full_, true))
    LOG_WARN("A connection's log has reached its largest size and ends");
  if (is_full_) {
    records_.clear();
    return {};
  }
  // Room is taken before the write, so a failed batch counts too.
  room_ -= records_.size();
  auto written = file_.write_all(records_.view());
  records_.clear();
  if (!written) return std::unexpected(Error{Error::Io, written.error()});
  return {};
}

error::IoResult<std::unique_ptr<QlogSink>> make_qlog_writer_from_path(const std::string& path,
                                                                      std::size_t buffer_size,
                                                                      std::uint64_t most_bytes) {
  return std::make_unique<QlogWriterSink>(TRY(fs::create_file_nofollow(path)), buffer_size,
                                          most_bytes);
}

}  // namespace qlog
