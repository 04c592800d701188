/*
 * Keeps why a request failed and puts it into words. Everything is fixed on construction: the
 * kind, the URL reduced to its harmless parts, and the cause, which the queries below search for
 * known types.
 */
#include "http_client/error.h"

#include <utility>

#include "error/io_error.h"
#include "http/error.h"
#include "http2/error.h"
#include "text/enum_table.h"
#include "tls/handshake_error.h"

namespace http_client {
namespace {

// Errors are logged, and the other parts of a URL may hold secrets.
std::string without_secrets(const url::Url& url) {
  if (!url.host()) return "";
  const std::string port = url.port() ? ":" + std::to_string(*url.port()) : "";
  return url.scheme() + "://" + *url.host() + port + url.path();
}

}  // namespace

Error::Error(Kind kind, const url::Url& url, error::Error cause)
    : kind_(kind), url_(without_secrets(url)), cause_(std::move(cause)) {}

Error::Error(const url::Url& url, http::StatusCode status) : Error(Kind::status, url, status) {
  status_ = status;
}

bool Error::is_timeout() const {
  const auto* io = cause_.as<error::IoError>();
  const auto* http2 = cause_.as<http2::Error>();
  if (http2 && http2->kind == http2::Error::Kind::keep_alive) return true;
  return cause_.as<http::TimedOut>() || (io && io->kind() == error::IoKind::timed_out);
}

std::string Error::to_text() const {
  // In the order of the enumerators of Kind; a new kind needs its text at the same place.
  constexpr text::EnumTable<Kind> texts{{"invalid request", "failed to connect",
                                         "failed to send request", "failed to follow redirect",
                                         "HTTP status error", "failed to read response body"}};
  std::string text(texts[kind_]);
  if (!url_.empty()) text += " for " + url_;
  return text + ": " + cause_.to_text();
}

const tls::HandshakeError* find_certificate_error(const Error& error) {
  const auto* failure = error.cause()->as<tls::HandshakeError>();
  // Points into the cause held by `error`; null for any other failure, other TLS ones included.
  return failure && failure->kind == tls::HandshakeError::Kind::certificate ? failure : nullptr;
}

}  // namespace http_client
