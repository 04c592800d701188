/*
 * Builds the errors of streams and connections and turns them into text, into http::Error and into
 * std::error_code. violation() makes a connection error and logs it in one step. to_http() keeps
 * the whole Error as a cause unless it is of the kind io, while to_code() packs kind, initiator
 * and reason into one int, from which the category rebuilds an Error to word its message. Names
 * and descriptions of reasons come from one table, indexed by the reason's number.
 */
#include "http2/error.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "error/io_error.h"
#include "events/log.h"
#include "text/enum_table.h"

namespace http2 {
namespace {

struct Wording {
  std::string_view name;
  std::string_view text;
};

// The position is the code, so the order must be that of Reason.
constexpr Wording reasons[] = {
    {"NO_ERROR", "not a result of an error"},
    {"PROTOCOL_ERROR", "unspecific protocol error detected"},
    {"INTERNAL_ERROR", "unexpected internal error encountered"},
    {"FLOW_CONTROL_ERROR", "flow-control protocol violated"},
    {"SETTINGS_TIMEOUT", "settings ACK not received in timely manner"},
    {"STREAM_CLOSED", "received frame when stream half-closed"},
    {"FRAME_SIZE_ERROR", "frame with invalid size"},
    {"REFUSED_STREAM", "refused stream before processing any application logic"},
    {"CANCEL", "stream no longer needed"},
    {"COMPRESSION_ERROR", "unable to maintain the header compression context"},
    {"CONNECT_ERROR",
     "connection established in response to a CONNECT request was reset or abnormally closed"},
    {"ENHANCE_YOUR_CALM", "detected excessive load generating behavior"},
    {"INADEQUATE_SECURITY", "security properties do not meet minimum requirements"},
    {"HTTP_1_1_REQUIRED", "endpoint requires HTTP/1.1"},
};

std::string_view verb_of(Initiator initiator) {
  // In the order of Initiator: user, library, remote.
  constexpr text::EnumTable<Initiator> verbs{{"sent by user", "detected", "received"}};
  return verbs[initiator];
}

// The peer's bytes, harmless in a log: b"too_many_resets".
std::string as_byte_string(std::string_view bytes) {
  std::string text = "b\"";
  // Unsigned, or bytes from 0x80 up could turn negative and print wrongly. A line feed becomes
  // \x0a.
  for (const unsigned char c : bytes) {
    if (c == '"' || c == '\\') text += '\\';
    text +=
        c >= ' ' && c <= '~' ? std::string(1, static_cast<char>(c)) : fmt::format("\\x{:02x}", c);
  }
  return text + '"';
}

// A code holds kind, initiator and reason in a byte each, below a bit that keeps it from being 0.
class Category final : public std::error_category {
 public:
  const char* name() const noexcept override { return "http2"; }
  // Undoes to_code(): 0x0101020b is kind 1 (go_away), initiator 2 (remote) and reason 11, which
  // gives "connection error received: detected excessive load generating behavior". The debug data
  // is not in the code.
  std::string message(int value) const override {
    return Error{.kind = static_cast<Error::Kind>(value >> 16 & 0xff),
                 .reason = static_cast<Reason>(value & 0xff),
                 .initiator = static_cast<Initiator>(value >> 8 & 0xff)}
        .to_text();
  }
};
// Error codes compare categories by address, so this one object has to serve them all.
const Category category;

}  // namespace

std::string_view to_text(Reason reason) {
  // A peer's number may lie beyond the table, which ends at 13.
  const auto code = std::to_underlying(reason);
  return code < std::size(reasons) ? reasons[code].text : "unknown reason";
}

std::string to_debug(Reason reason) {
  const auto code = std::to_underlying(reason);
  return code < std::size(reasons) ? std::string(reasons[code].name)
                                   : fmt::format("Reason({:x})", code);
}

Error Error::reset(Reason reason, Initiator initiator) {
  return {.kind = Kind::reset, .reason = reason, .initiator = initiator};
}

Error Error::go_away(Reason reason, Initiator initiator, std::string debug_data) {
  return {.kind = Kind::go_away,
          .reason = reason,
          .initiator = initiator,
          .detail = std::move(debug_data)};
}

Error Error::io(std::error_code code, std::string message) {
  return {.kind = Kind::io, .detail = std::move(message), .code = code};
}

bool Error::is_unprocessed() const {
  // A refusal that we sent ourselves promises nothing, hence the check of the initiator. A GOAWAY
  // counts whatever its reason, since on_frame(GoAway) fails only streams above the last one it
  // names.
  return initiator == Initiator::remote &&
         (kind == Kind::go_away || has_reason(Reason::refused_stream));
}

std::string Error::to_text() const {
  const std::string_view description = http2::to_text(reason);
  switch (kind) {
    case Kind::reset:
      return fmt::format("stream error {}: {}", verb_of(initiator), description);
    case Kind::go_away:
      return fmt::format("connection error {}: {}{}", verb_of(initiator), description,
                         detail.empty() ? "" : " (" + as_byte_string(detail) + ")");
    case Kind::reason:
      return fmt::format("protocol error: {}", description);
    case Kind::user:
      return "user error: " + detail;
    case Kind::io:
      return detail.empty() ? error::IoError(code).to_text() : detail;
    case Kind::keep_alive:
      return "keep-alive timed out";
  }
  std::unreachable();
}

http::Error Error::to_http() const {
  if (kind != Kind::io) return {http::Error::Kind::http2, *this};
  const error::IoError cause(code);
  // A message replaces the text of the cause but keeps its kind.
  return {http::Error::Kind::io, detail.empty() ? cause : error::IoError(cause.kind(), detail)};
}

std::error_code Error::to_code() const {
  if (kind == Kind::io) return code;
  // Capped to its byte, or 0x102 would spill into the initiator's. 0xff has no entry and reads
  // "unknown reason".
  const auto known_reason = static_cast<int>(std::min(std::to_underlying(reason), 0xffu));
  return {
      1 << 24 | std::to_underlying(kind) << 16 | std::to_underlying(initiator) << 8 | known_reason,
      category};
}

std::unexpected<Error> violation(std::string_view what, Reason reason, std::string debug_data) {
  // `what` goes to the log alone; only debug_data travels in the error.
  LOG_DEBUG("connection error {} -- {};", to_debug(reason), what);
  return std::unexpected(Error::go_away(reason, Initiator::library, std::move(debug_data)));
}

}  // namespace http2
