/*
 * Puts into words why a request or its connection failed, and sorts out the refusals after which a
 * caller may try again, by looking for an H3ConnectionError inside the error's cause.
 */
#include "corvel_async/request_error.h"

#include <fmt/format.h>

#include "corvel_async/driver_metrics.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace corvel_async {

// A transport code of 0x12a gives "TLS alert 42", its low byte. The same number from an
// application is looked up as an HTTP/3 code. The reason comes from the wire, so it is made valid
// UTF-8 before it is quoted.
std::string close_text(const corvel::ConnectionError& close) {
  const std::uint64_t code = close.error_code;
  std::string text =
      !close.is_app && code >> 8 == 1
          ? fmt::format("TLS alert {}", code & 0xff)
          : fmt::format("{} ({:#x})", close.is_app ? h3_error_label(code) : quic_error_label(code),
                        code);
  return close.reason.empty() ? text : text + " " + text::quoted(text::lossy_utf8(close.reason));
}

bool SendRequestError::is_stream_limit() const {
  const auto* refusal = other ? other->as<H3ConnectionError>() : nullptr;
  // A refusal found in the cause takes precedence over h3_error. If both are absent, the empty
  // optional equals no error and the answer is false.
  return (refusal ? refusal->h3 : h3_error) ==
         corvel_h3::Error(corvel::Error(corvel::Error::StreamLimit));
}

bool SendRequestError::is_going_away() const {
  using enum corvel_h3::Error::Kind;
  const auto* refusal = other ? other->as<H3ConnectionError>() : nullptr;
  return refusal && (refusal->h3 == RequestRejected || refusal->h3 == FrameUnexpected);
}

std::string SendRequestError::to_text() const {
  if (kind == Other) return other->to_text();
  if (kind == StreamReset) return "stream " + std::to_string(stream_id) + " was reset by the peer";
  if (h3_error) return "H3 connection error: " + h3_error->to_text();
  // The HTTP/3 code counts only in an application close, because the same number in a transport
  // close is a TLS alert.
  const bool is_regular = !peer_error || peer_error->error_code == 0 ||
                          (peer_error->is_app && peer_error->error_code == corvel_h3::h3_no_error);
  return is_regular ? "H3 connection shut down without error"
                    : "H3 connection closed by the peer with " + close_text(*peer_error);
}

}  // namespace corvel_async
