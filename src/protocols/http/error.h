#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "error/error.h"

namespace http {

// Why an exchange on a connection failed: a kind, and often the failure that led to it.
class Error {
 public:
  enum class Kind : std::uint8_t {
    // The head of a response is none.
    version,
    status,
    header_token,
    content_length_invalid,
    transfer_encoding_unexpected,
    too_large,
    // The request's own body failed, or was not as long as announced.
    user_body,
    body_write_aborted,
    // The connection.
    incomplete_message,
    unexpected_message,
    canceled,  // nothing of the request was sent
    io,
    body,
    body_write,
    shutdown,
    http2,  // the cause is an http2::Error, or a keep-alive that timed out
  };

  Error(Kind kind) : kind_(kind) {}
  Error(Kind kind, error::Error cause) : kind_(kind), cause_(std::move(cause)) {}

  Kind kind() const { return kind_; }
  const error::Error* cause() const { return cause_ ? &*cause_ : nullptr; }
  // The failure of type E that led to this one, or null.
  template <class E>
  const E* find() const {
    return cause_ ? cause_->as<E>() : nullptr;
  }

  std::string to_text() const;   // "connection error: Connection reset by peer (os error 104)"
  std::string to_debug() const;  // sendrel_client::Error(Parse(TooLarge))

 private:
  Kind kind_;
  std::optional<error::Error> cause_;
};

template <class T = void>
using Result = std::expected<T, Error>;

// A cause: the time for something has run out.
struct TimedOut {
  std::string_view to_text() const { return "operation timed out"; }
};

}  // namespace http
