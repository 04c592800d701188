/*
 * Turns the client's request into messages for a connection and rewrites it as redirects come in.
 * for_the_wire leaves the request as it is and does not carry over its body, which the caller has
 * to add. follow_redirect changes the request in place, so the next message must be made from it
 * anew. Both depend on the origin helpers for what counts as the same server.
 */
#include "http_client/request.h"

#include "error/try.h"
#include "http/authority.h"
#include "text/base64.h"
#include "text/bytes.h"
#include "url/escape.h"

namespace http_client {
namespace {

using http::Method;

// Tokens travel under names of the service's own too, so what may go along is listed, not what may
// not.
constexpr std::string_view harmless_headers[] = {
    "accept",         "accept-encoding", "accept-language", "cache-control", "content-encoding",
    "content-length", "content-type",    "range",           "user-agent"};
// These describe a body. Left on a request that has lost its body, they would announce bytes that
// never come.
constexpr std::string_view body_headers[] = {"content-encoding", "content-length", "content-type",
                                             "transfer-encoding"};

std::string authority_of(const url::Url& url) {
  return *url.host() + (url.port() ? ":" + std::to_string(*url.port()) : "");
}

// A header that the caller has set wins over the URL. The parts are unescaped before they are
// joined, and the colon stays even if one of them is empty.
error::Result<> add_basic_authorization(const url::Url& url, http::HeaderMap& headers) {
  if ((url.username().empty() && url.password().empty()) || headers.contains("authorization"))
    return {};
  const std::string pair = url::unescape(url.username()) + ":" + url::unescape(url.password());
  TRY(headers.set("authorization", "Basic " + text::to_base64(text::bytes_of(pair))));
  return {};
}

// A Host header is not on the list either, so one meant for the old origin does not reach the new
// one.
http::HeaderMap without_credentials(const http::HeaderMap& headers) {
  http::HeaderMap kept;
  for (const std::string_view name : harmless_headers) {
    for (const http::HeaderValue& value : headers.values(name))
      std::ignore = kept.append(name, value);
  }
  return kept;
}

}  // namespace

error::Result<std::string> origin_of(const url::Url& url) {
  if (url.scheme() != "http" && url.scheme() != "https")
    return std::unexpected("URL scheme is not allowed");
  return url.scheme() + "://" + authority_of(url);
}

error::Result<http::Request> for_the_wire(const Request& request, http::Version version) {
  const url::Url& url = request.url;
  std::string target = url.path() + (url.query() ? "?" + *url.query() : "");
  const auto host = request.headers.first("host");
  // In HTTP/2 the Host header is joined with the path, and could pose as a part of that.
  if (host) TRY(http::validate_authority_header_rfc3986(*host));
  const std::string authority(host.value_or(authority_of(url)));
  const bool is_http2 = version == http::Version::http_2;
  if (is_http2) target = url.scheme() + "://" + authority + target;

  http::Request wire = TRY(http::Request::create(request.method, target));
  wire.version = version;
  if (!is_http2) TRY(wire.headers.set("host", authority));  // first, as servers like it
  for (const auto& [name, values] : request.headers) {
    // Already taken into the authority; a second copy would contradict or repeat it.
    if (name == "host") continue;
    for (const http::HeaderValue& value : values) TRY(wire.headers.append(name, value));
  }
  // Comes after the copying, or it would not see the caller's own authorization.
  TRY(add_basic_authorization(url, wire.headers));
  return wire;
}

// Everything that can fail comes before the first change, so after an error or false the request
// is as it was.
error::Result<bool> follow_redirect(Request& request, const http::ResponseHead& response,
                                    std::optional<http::Body> body) {
  const http::StatusCode status = response.status;
  const auto location = response.headers.first("location");
  const bool is_moved = status == 301 || status == 302;
  if (!location || !(is_moved || status == 303 || status == 307 || status == 308)) return false;
  // RFC 9110, section 15.4.
  const bool drops_body = status == 303 || (is_moved && request.method == Method::post());
  // A PUT after 302 keeps its method and needs its body again; a POST does not.
  if (!drops_body && !body) return false;

  url::Url next = TRY(request.url.resolve(*location), "invalid location");
  // Compares with the old URL, so it must come before that is replaced.
  if (TRY(origin_of(next)) != TRY(origin_of(request.url)))
    request.headers = without_credentials(request.headers);
  request.url = std::move(next);
  request.body = drops_body ? http::Body() : *std::move(body);
  if (drops_body) {
    // HEAD stays HEAD, as a GET would fetch a body that nobody asked for.
    if (request.method != Method::head()) request.method = Method::get();
    for (const std::string_view name : body_headers) request.headers.remove(name);
  }
  return true;
}

}  // namespace http_client
