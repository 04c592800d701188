/*
 * Turns the various ways a query can fail into one error type, and answers questions about it.
 * Each constructor or factory sets the kind and the details that go with it; the accessors check
 * the kind first where a field has more than one meaning. The texts for users and for debugging
 * are derived from the same fields.
 */
#include "dns_resolver/net_error.h"

#include <algorithm>

#include "text/enum_table.h"
#include "text/quote.h"
#include "tls/handshake_error.h"

namespace dns_resolver {

// The pointer leads into `authorities`, so it lasts only as long as this object and that vector
// stay unchanged. The first SOA record wins.
const dns::Record* NoRecords::soa() const {
  auto found = std::ranges::find(authorities, dns::RecordType::SOA, &dns::Record::type);
  return found == authorities.end() ? nullptr : &*found;
}

NetError::NetError(NoRecords answer)
    : kind_(Kind::no_records),
      number_(std::to_underlying(answer.code)),
      no_records_(std::make_shared<NoRecords>(std::move(answer))) {}

NetError::NetError(dns::ResponseCode code)
    : kind_(Kind::response_code),
      number_(std::to_underlying(code)),
      text_("the server answered " + dns::to_text(code)) {}

// A timeout gets the kind that other timeouts have, so callers need one check. The I/O kind is
// kept beside it for `is_unreachable`.
NetError::NetError(const error::IoError& failure)
    : kind_(failure.kind() == error::IoKind::timed_out ? Kind::timeout : Kind::io),
      io_kind_(failure.kind()),
      text_(failure.to_text()) {}

NetError NetError::of_http_status(std::uint16_t status) {
  NetError error(Kind::http_status, "unexpected HTTP status " + std::to_string(status));
  error.number_ = status;
  return error;
}

NetError NetError::of_handshake(const tls::HandshakeError& failure) {
  // A handshake that the transport cut short says nothing about TLS itself, so it counts as an I/O
  // failure.
  const bool broke_off = failure.kind == tls::HandshakeError::Kind::transport;
  NetError error(broke_off ? Kind::io : Kind::tls, failure.to_text());
  error.is_of_dates_ = failure.is_of_dates;
  return error;
}

std::optional<dns::ResponseCode> NetError::response_code() const {
  // `number_` also holds HTTP statuses, so without this check a 503 would be read as a response
  // code.
  if (kind_ != Kind::no_records && kind_ != Kind::response_code) return std::nullopt;
  return dns::ResponseCode{number_};
}

std::optional<std::uint16_t> NetError::http_status() const {
  return kind_ == Kind::http_status ? std::optional(number_) : std::nullopt;
}

bool NetError::is_unreachable() const {
  using enum error::IoKind;
  // `io_kind_` is `other` unless the error came from an `IoError`, so the comparisons do not match
  // errors of other origins.
  return kind_ == Kind::no_connections || io_kind_ == host_unreachable ||
         io_kind_ == network_unreachable || io_kind_ == address_not_available;
}

std::string NetError::to_text() const {
  // Comes first because a negative answer has no text of its own. A given text beats the defaults
  // below: a bare timeout reads "request timed out", while one from the TCP connect keeps its own
  // words.
  if (no_records_) return "no records found for " + no_records_->question.to_text();
  if (!text_.empty()) return text_;
  if (kind_ == Kind::timeout) return "request timed out";
  if (kind_ == Kind::busy) return "resource too busy";
  return kind_ == Kind::no_connections ? "no connections available" : "request failed";
}

std::string NetError::to_debug() const {
  // In the order of the enumerators, though not always in their words: `fixed_message` prints as
  // Message and `message` as Msg.
  constexpr text::EnumTable<Kind> names{{"NoRecords", "ResponseCode", "Timeout", "Busy",
                                         "NoConnections", "Io", "Tls", "Http", "HttpStatus",
                                         "Proto", "Decode", "Message", "Msg"}};
  return names[kind_] + ("(" + text::quoted(to_text()) + ")");
}

}  // namespace dns_resolver
