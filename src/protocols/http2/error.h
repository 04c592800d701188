#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <system_error>

#include "http/error.h"

namespace http2 {

// RFC 9113, section 7. A peer may send any other number.
enum class Reason : std::uint32_t {
  no_error,
  protocol_error,
  internal_error,
  flow_control_error,
  settings_timeout,
  stream_closed,
  frame_size_error,
  refused_stream,
  cancel,
  compression_error,
  connect_error,
  enhance_your_calm,
  inadequate_security,
  http_1_1_required,
};
std::string_view to_text(Reason reason);  // "stream no longer needed"
std::string to_debug(Reason reason);      // CANCEL

enum class Initiator : std::uint8_t { user, library, remote };

// Why a stream or a connection has ended badly.
struct Error {
  enum class Kind : std::uint8_t { reset, go_away, reason, user, io, keep_alive };

  static Error reset(Reason reason, Initiator initiator);
  static Error go_away(Reason reason, Initiator initiator, std::string debug_data = {});
  static Error io(std::error_code code, std::string message = {});

  Kind kind = Kind::reason;
  Reason reason = Reason::no_error;  // of the first three kinds
  Initiator initiator = Initiator::library;
  std::string detail;    // the debug data of a GOAWAY, else a message
  std::error_code code;  // of the kind io

  bool has_reason(Reason wanted) const { return kind <= Kind::reason && reason == wanted; }
  // For the failure of a stream: the server has promised that it did nothing about the request
  // (section 8.7).
  bool is_unprocessed() const;

  std::string to_text() const;
  // As callers see it: of the kind io, or of the kind http2 with this as its cause.
  http::Error to_http() const;
  // As the users of a byte stream see it; the detail is lost.
  std::error_code to_code() const;
};

template <class T = void>
using Result = std::expected<T, Error>;

// A connection error that we have found. Logs `what` was wrong.
std::unexpected<Error> violation(std::string_view what, Reason reason = Reason::protocol_error,
                                 std::string debug_data = {});

}  // namespace http2
