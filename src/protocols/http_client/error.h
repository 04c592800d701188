#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "error/error.h"
#include "http/status.h"
#include "url/url.h"

namespace tls {
struct HandshakeError;
}

namespace http_client {

// Why a request has no answer, or its answer no body.
class Error {
 public:
  enum class Kind : std::uint8_t {
    builder,  // the URL or a header is none
    connect,  // lookup, TCP, proxy or TLS: nothing was sent
    request,  // the exchange; the cause is an http::Error
    redirect,
    status,  // from Response::error_for_status
    body,
  };

  Error(Kind kind, const url::Url& url, error::Error cause);
  Error(const url::Url& url, http::StatusCode status);

  Kind kind() const { return kind_; }
  bool is_connect() const { return kind_ == Kind::connect; }
  bool is_timeout() const;  // the request's limit, the system's, or that of a ping
  std::optional<http::StatusCode> status() const { return status_; }
  const error::Error* cause() const { return &cause_; }

  // With the causes, and the URL without its user, password and query.
  std::string to_text() const;

 private:
  Kind kind_;
  std::string url_;
  error::Error cause_;
  std::optional<http::StatusCode> status_;
};

template <class T = void>
using Result = std::expected<T, Error>;

// The refusal of the server's certificate, if that is why the request failed. Lives as long as
// `error`.
const tls::HandshakeError* find_certificate_error(const Error& error);

}  // namespace http_client
