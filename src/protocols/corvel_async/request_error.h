#pragma once

#include <optional>

#include "corvel/connection.h"
#include "corvel_h3/error.h"
#include "error/error.h"

namespace corvel_async {

// Why the driver refused a request, or had to end.
struct H3ConnectionError {
  std::string to_text() const { return "H3ConnectionError: " + h3.to_text(); }

  corvel_h3::Error h3;
};

// The code with which a connection was closed, as "TLS alert 42" or "H3_INTERNAL_ERROR (0x102)",
// and the reason in quotes if there is one.
std::string close_text(const corvel::ConnectionError& close);

// Why a request has no response, or no whole one.
struct SendRequestError {
  enum Kind : std::uint8_t {
    ConnectionClose,  // with `h3_error` or `peer_error`, if one ended it
    StreamReset,      // `stream_id`, by the peer
    Other,            // `other`
  };

  static SendRequestError of(error::Error cause) {
    return {.kind = Other, .other = std::move(cause)};
  }

  // The peer allows no further stream now. Nothing was sent, and the connection is well.
  bool is_stream_limit() const;
  // The peer has said GOAWAY and has not processed the request. A new connection may take it.
  bool is_going_away() const;
  const error::Error* cause() const { return other ? &*other : nullptr; }
  std::string to_text() const;

  Kind kind = ConnectionClose;
  std::optional<corvel_h3::Error> h3_error;
  std::optional<corvel::ConnectionError> peer_error;
  std::uint64_t stream_id = 0;
  std::optional<error::Error> other;
};

template <class T = void>
using RequestResult = std::expected<T, SendRequestError>;

}  // namespace corvel_async
