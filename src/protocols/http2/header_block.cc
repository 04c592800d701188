/*
 * Collects decoded fields into a HeaderBlock, turns a finished block into a request, and writes a
 * request as a block. add() takes the fields in the order received; a mark, once set, stays.
 * decode_request() first checks which pseudo-headers came, and uri_of() relies on that when it
 * takes the scheme and path. strip_connection_headers() and trim_values() change a header map in
 * place, apart from that path.
 */
#include "http2/header_block.h"

#include <algorithm>
#include <array>
#include <utility>

#include "error/try.h"
#include "events/log.h"
#include "http/field_syntax.h"

namespace http2 {
namespace {

// Section 8.2.2.
constexpr std::string_view connection_headers[] = {"keep-alive", "proxy-connection",
                                                   "transfer-encoding", "upgrade", "connection"};
constexpr std::string_view pseudo_header_names[] = {":status",    ":method", ":scheme",
                                                    ":authority", ":path",   ":protocol"};

bool is_allowed(hpack::Field field) {
  if (field.name == "te") return field.value == "trailers";
  return std::ranges::count(connection_headers, field.name) == 0;
}

bool has_outer_blanks(const http::HeaderValue& value) {
  return http::trim_blanks(value.bytes()).size() != value.bytes().size();
}

// Checks that the pseudo-headers of a request go together.
error::Result<> check_request(const HeaderBlock& block) {
  if (!block.method) return std::unexpected("missing method");
  const bool is_connect = block.method == "CONNECT";
  if (block.protocol && !is_connect) return std::unexpected(":protocol on non-CONNECT request");
  if (block.status) return std::unexpected(":status field on request");
  // A plain CONNECT has no scheme or path; with :protocol it needs both, like other requests.
  if (is_connect && !block.protocol) {
    if (block.scheme) return std::unexpected(":scheme in CONNECT");
    if (block.path) return std::unexpected(":path in CONNECT");
    return {};
  }
  if (!block.scheme) return std::unexpected("missing scheme");
  if (!block.path && is_connect) return std::unexpected("missing path in extended CONNECT");
  if (!block.path || block.path->empty()) return std::unexpected("missing path");
  return {};
}

// Each part must be read back as what it was given for, or one could pose as another.
error::Result<http::Uri> uri_of(const HeaderBlock& block) {
  const std::string authority = block.authority.value_or("");
  // A text such as "/a" would be read as a path. It yields no authority equal to what was given,
  // and is refused.
  if (block.authority &&
      TRY(http::Uri::from_text(authority), "malformed authority").authority() != authority)
    return std::unexpected("malformed authority");
  // After check_request() only a plain CONNECT lacks a path, so from here on the scheme is known
  // to be set.
  if (!block.path) return TRY(http::Uri::from_text(authority), "malformed authority");

  const std::string prefix = *block.scheme + "://";
  if (TRY(http::Uri::from_text(prefix + "host"), "malformed scheme").scheme().size() !=
      block.scheme->size())
    return std::unexpected("malformed scheme");
  http::Uri path = TRY(http::Uri::from_text(*block.path), "malformed path");
  // The path is parsed alone before it is joined: "@other" behind "host:1" would turn that host
  // into user information and "other" into the host.
  if (!path.authority().empty()) return std::unexpected("malformed path");
  if (!block.authority || block.path == "*") return path;
  return TRY(http::Uri::from_text(prefix + authority + *block.path));
}

}  // namespace

// Sizes add up even for fields that are dropped, and a list that just reaches the limit is over
// size: with a limit of 1000, a sum of 999 passes and 1000 does not.
void HeaderBlock::add(hpack::Field field, std::size_t max_list_size) {
  list_size_ += field.size();
  if (list_size_ >= max_list_size) is_over_size = true;
  if (field.name.starts_with(':')) return add_pseudo_header(field);
  has_regular_field_ = true;
  if (!is_allowed(field)) is_malformed = true;
  if (is_malformed || is_over_size) return;
  const auto added = field.stored ? headers.append(field.name, *field.stored)
                                  : headers.append(field.name, field.value);
  if (!added) is_over_size = true;
}

void HeaderBlock::add_pseudo_header(hpack::Field field) {
  const auto* name = std::ranges::find(pseudo_header_names, field.name);
  // The position in the table picks the bit: ":method" is at 1 and gets the value 2. A second
  // ":method" finds it set and marks the block, as does a pseudo-header after a regular field.
  const unsigned bit = 1u << (name - pseudo_header_names);
  if (has_regular_field_ || (pseudo_headers_ & bit)) is_malformed = true;
  pseudo_headers_ |= bit;
  if (is_malformed || is_over_size) return;
  if (field.name == ":method") method = field.value;
  if (field.name == ":scheme") scheme = field.value;
  if (field.name == ":authority") authority = field.value;
  if (field.name == ":path") path = field.value;
  if (field.name == ":protocol") protocol = field.value;
  // The decoder has checked the digits.
  if (field.name == ":status") status = http::StatusCode::from_text(field.value).value();
}

// Reads neither is_malformed nor is_over_size. The caller has to look at them, since a marked
// block may lack fields that came.
error::Result<http::RequestHead> decode_request(HeaderBlock block) {
  TRY(check_request(block), "malformed headers");
  http::RequestHead request{.version = http::Version::http_2,
                            .protocol = block.protocol.value_or("")};
  request.method = TRY(http::Method::from_text(*block.method));
  request.uri = TRY(uri_of(block), "malformed headers");
  request.headers = std::move(block.headers);
  return request;
}

void strip_connection_headers(http::HeaderMap& headers) {
  // Taken first, because the loop below removes the very header that names further ones to remove.
  const auto named = headers.values("connection");  // a copy
  for (const std::string_view name : connection_headers) {
    if (!headers.contains(name)) continue;
    LOG_WARN("Connection header illegal in HTTP/2: {}", name);
    headers.remove(name);
  }
  if (std::ranges::any_of(headers.values("te"),
                          [](const auto& value) { return value.bytes() != "trailers"; })) {
    LOG_WARN("TE headers not set to \"trailers\" are illegal in HTTP/2 requests");
    headers.remove("te");
  }
  for (const http::HeaderValue& value : named) {
    for (const std::string_view name : http::list_items(value.bytes())) headers.remove(name);
  }
}

void trim_values(http::HeaderMap& headers) {
  if (std::ranges::none_of(headers, [](const http::Header& header) {
        return std::ranges::any_of(header.values, has_outer_blanks);
      }))
    return;
  for (const auto& [name, values] : std::exchange(headers, {})) {
    for (const http::HeaderValue& value : values) {
      auto trimmed = http::HeaderValue::from_bytes(http::trim_blanks(value.bytes())).value();
      // The new value is made from the bytes alone, so the sensitive mark has to be carried over.
      if (value.is_sensitive()) trimmed.set_sensitive();
      std::ignore = headers.append(name, std::move(trimmed));
    }
  }
}

void encode_request(const http::RequestHead& request, hpack::Encoder& encoder, std::string& out) {
  const http::Uri& uri = request.uri;
  std::string_view scheme = uri.authority().empty() ? "http" : uri.scheme();
  std::string_view path = uri.path_and_query();
  if (request.method == http::Method::connect() && request.protocol.empty()) {
    scheme = path = "";  // section 8.5
  } else if (path.empty()) {
    path = request.method == http::Method::options() ? "*" : "/";
  }
  std::array<hpack::Field, 5> fields = {{{":method", request.method.to_text()},
                                         {":scheme", scheme},
                                         {":authority", uri.host_and_port()},
                                         {":path", path},
                                         {":protocol", request.protocol}}};
  // An empty value means that the field is not sent, and the rest keep their order. A plain
  // CONNECT to host:1 is left with :method and :authority; a GET to it without a path sends "/"
  // and drops only :protocol.
  auto absent = std::ranges::remove(fields, std::string_view(), &hpack::Field::value);
  encoder.encode({fields.begin(), absent.begin()}, request.headers, out);
}

}  // namespace http2
