#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "dns/message.h"
#include "error/io_error.h"

namespace tls {
struct HandshakeError;
}

namespace dns_resolver {

// A negative answer: the name does not exist (NXDOMAIN), or has no records of the type (NOERROR).
struct NoRecords {
  dns::Question question;
  dns::ResponseCode code = dns::ResponseCode::NxDomain;
  std::vector<dns::Record> authorities;
  bool authentic_data = false;
  bool from_memory = false;  // from the cache: no server was asked

  const dns::Record* soa() const;  // the zone's, among the authorities; or null
};

// Why a query has no answer with records.
class NetError {
 public:
  enum class Kind : std::uint8_t {
    no_records,
    response_code,  // the server answered with an error
    timeout,
    busy,            // the connection had no room for the query in time
    no_connections,  // there is no server to ask
    io,
    tls,
    http,
    http_status,
    protocol,       // the query cannot be written
    decode,         // the answer cannot be read, or is none to the query
    fixed_message,  // a text of the program's own
    message,        // a text that was put together
  };

  NetError(Kind kind, std::string text = {}) : kind_(kind), text_(std::move(text)) {}
  NetError(NoRecords answer);
  NetError(dns::ResponseCode code);
  NetError(const error::IoError& failure);  // a timeout if its kind says so
  NetError(std::error_code failure) : NetError(error::IoError(failure)) {}
  static NetError of_http_status(std::uint16_t status);
  static NetError of_handshake(const tls::HandshakeError& failure);

  Kind kind() const { return kind_; }
  const NoRecords* no_records() const { return no_records_.get(); }  // null for other kinds
  // The code that the server answered, for `no_records` and `response_code`.
  std::optional<dns::ResponseCode> response_code() const;
  std::optional<std::uint16_t> http_status() const;
  // Whether TLS has failed only because of the certificate's dates, as it does where this
  // computer's clock is wrong.
  bool is_of_dates() const { return is_of_dates_; }
  // Whether this computer has no way to the server.
  bool is_unreachable() const;

  std::string to_text() const;
  std::string to_debug() const;  // ResponseCode("the server answered SERVFAIL")

 private:
  Kind kind_;
  error::IoKind io_kind_ = error::IoKind::other;
  std::uint16_t number_ = 0;  // the response code or the status
  bool is_of_dates_ = false;
  std::string text_;
  std::shared_ptr<const NoRecords> no_records_;
};

template <class T>
using Result = std::expected<T, NetError>;

}  // namespace dns_resolver
