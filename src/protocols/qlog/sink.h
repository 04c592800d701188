#pragma once

#include <expected>

#include "error/io_error.h"
#include "json/writer.h"
#include "qlog/event.h"
#include "qlog/text_out.h"

namespace qlog {

struct Error {
  enum Kind : u8 {
    Skipped,   // the event is not wanted, or the log was started before
    NotReady,  // the log has not been started
    Io,
  };
  Kind kind;
  Opt<error::IoError> cause{};  // of Io
};
using Result = std::expected<void, Error>;

// Where the records of one trace go. A streamer owns it and calls it on the thread of the
// connection, so it must not wait. What it is given lasts only for the call.
class QlogSink {
 public:
  virtual ~QlogSink() = default;

  virtual Result start_log(const QlogSeq& header) = 0;
  virtual Result add_event(const Event& event, json::Layout layout) = 0;
  virtual Result add_json_event(const JsonEvent& event, json::Layout layout) = 0;
  virtual Result finish_log() = 0;
  virtual bool should_log(EventType) const { return true; }
};

// Records as a file holds them (RFC 7464): the byte 0x1E, a JSON text, a line feed. Once it has
// grown, adding a compact event allocates nothing.
class RecordBuffer {
 public:
  void add(const QlogSeq& header);
  void add(const Event& event, json::Layout layout = json::Layout::compact);
  void add(const JsonEvent& event, json::Layout layout = json::Layout::compact);

  Text view() const { return text_.view(); }
  std::size_t size() const { return text_.size(); }
  void clear() { text_.truncate(0); }

 private:
  std::size_t begin_record();
  void end_record(std::size_t start, json::Layout layout);

  TextOut text_;
};

}  // namespace qlog
