#include "http2/header_block.h"

#include <algorithm>
#include <array>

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

}  // namespace

void HeaderBlock::add(hpack::Field field, std::size_t max_list_size) {
  list_size_ += field.size();
  if (list_size_ >= max_list_size) is_over_size = true;
  if (field.name.starts_with(':')) return add_pseudo_header(field);
  has_regular_field_ = true;
  if (!is_allowed(field)) is_malformed = true;
  if (is_malformed || is_over_size) return;
  if (!headers.append(field.name, field.value)) is_over_size = true;
}

void HeaderBlock::add_pseudo_header(hpack::Field field) {
  const auto* name = std::ranges::find(pseudo_header_names, field.name);
  const unsigned bit = 1u << (name - pseudo_header_names);
  if (has_regular_field_ || (pseudo_headers_ & bit)) is_malformed = true;
  pseudo_headers_ |= bit;
  // The decoder has checked the digits.
  if (field.name == ":status") status = http::StatusCode::from_text(field.value).value();
}

void strip_connection_headers(http::HeaderMap& headers) {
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
  auto absent = std::ranges::remove(fields, std::string_view(), &hpack::Field::value);
  encoder.encode({fields.begin(), absent.begin()}, request.headers, out);
}

}  // namespace http2
