#pragma once

#include <optional>
#include <string>

#include "http/message.h"
#include "http2/frame.h"
#include "http2/receive_window.h"

namespace http2 {

// One request and its response. Its user owns it, and hands it to the Engine from open() until
// release(); it is read and changed only under the rule that guards the engine.
//
// The states of RFC 9113, section 5.1, are the product of two directions:
//
//   sending    body    the user writes; the stream may still wait for its turn (id 0)
//              ending  the user has ended; END_STREAM waits behind the data
//              ended   END_STREAM is on its way
//   receiving  head    until HEADERS with a final status
//              body    until END_STREAM, on DATA or trailers
//              ended
//
// A stream is closed when both directions have ended, or by a failure. Its data stays readable.
class Stream {
 public:
  enum class Sending : std::uint8_t { body, ending, ended };
  enum class Receiving : std::uint8_t { head, body, ended };

  Stream() = default;
  Stream(const Stream&) = delete;
  virtual ~Stream() = default;

  Sending sending() const { return sending_; }
  Receiving receiving() const { return receiving_; }
  // May follow a response that is whole: the server wants no more of the request.
  const std::optional<Error>& failure() const { return failure_; }
  bool has_data() const { return !incoming_.empty(); }

  std::optional<http::ResponseHead> response;  // for the user to take
  http::HeaderMap trailers;

 private:
  friend class Engine;

  // There is news for whoever reads, or for whoever writes. They must not call the engine.
  virtual void on_readable() {}
  virtual void on_writable() {}

  std::size_t unsent() const { return outgoing_.size() - sent_; }

  StreamId id_ = 0;
  http::RequestHead request_;
  std::optional<Error> failure_;

  Sending sending_ = Sending::body;
  std::int64_t send_window_ = 0;
  std::string outgoing_;
  std::size_t sent_ = 0;  // of `outgoing_`
  bool is_scheduled_ = false;

  Receiving receiving_ = Receiving::head;
  ReceiveWindow receive_window_;
  std::optional<std::uint64_t> content_left_;
  std::string incoming_;
};

}  // namespace http2
