#include "http1/request_writer.h"

#include "events/log.h"
#include "http/field_syntax.h"
#include "text/ascii.h"

namespace http1 {
namespace {

constexpr std::string_view transfer_encoding = "transfer-encoding";

// Whether requests with this method have a body only if they say so.
bool usually_has_no_body(const http::Method& method) {
  using http::Method;
  return method == Method::get() || method == Method::head() || method == Method::options() ||
         method == Method::connect();
}

Framing make_chunked(http::HeaderMap& headers) {
  std::string codings;
  for (const http::HeaderValue& value : headers.values(transfer_encoding))
    codings.append(codings.empty() ? "" : ", ").append(value.bytes());
  if (codings.empty()) {
    codings = "chunked";
  } else if (!http::lists(http::list_items(codings).back(), "chunked")) {
    LOG_WARN("user provided transfer-encoding does not end in 'chunked'");
    codings += ", chunked";
  }
  std::ignore = headers.set(transfer_encoding, codings);
  headers.remove("content-length");
  return {Framing::Kind::chunked};
}

void append_name(std::string& out, std::string_view name, bool in_title_case) {
  bool begins_word = in_title_case;
  for (const char c : name) {
    out += begins_word ? text::to_upper(c) : c;
    begins_word = in_title_case && c == '-';
  }
}

}  // namespace

Framing frame_request(http::RequestHead& head, std::optional<std::uint64_t> body_size) {
  const bool can_chunk = head.version == http::Version::http_1_1 && body_size != 0;
  if (!can_chunk) head.headers.remove(transfer_encoding);
  if (head.headers.contains(transfer_encoding)) return make_chunked(head.headers);
  if (auto length = http::content_length(head.headers)) return {Framing::Kind::length, *length};
  if (!body_size) {
    return can_chunk && !usually_has_no_body(head.method) ? make_chunked(head.headers) : Framing();
  }
  // Servers may insist on a length where they expect a body (RFC 9110, section 8.6).
  if (*body_size > 0 ||
      (!usually_has_no_body(head.method) && head.method != http::Method::delete_()))
    std::ignore = head.headers.set("content-length", std::to_string(*body_size));
  return {Framing::Kind::length, *body_size};
}

std::string encode_head(const http::RequestHead& head, const Options& options) {
  std::string out = head.method.to_text() + ' ';
  if (!head.uri.scheme().empty()) out.append(head.uri.scheme()).append("://");
  out.append(head.uri.host_and_port()).append(head.uri.path_and_query());
  out += head.version == http::Version::http_1_0 ? " HTTP/1.0\r\n" : " HTTP/1.1\r\n";
  for (const http::Header& header : head.headers) {
    for (const http::HeaderValue& value : header.values) {
      append_name(out, header.name, options.title_case_names);
      out.append(": ").append(value.bytes()).append("\r\n");
    }
  }
  return out + "\r\n";
}

}  // namespace http1
