/*
 * Flattens message heads into HTTP/3 field lists, pseudo-header fields first, and rebuilds
 * responses from such lists. Both directions share the conversion of ordinary headers, and parsing
 * stops at the first value that is refused.
 */
#include "http3/fields.h"

#include "error/try.h"

namespace http3 {

corvel_h3::Headers request_fields(const http::RequestHead& request) {
  const http::Uri& uri = request.uri;
  corvel_h3::Headers fields = {{":method", request.method.to_text()}};
  auto add = [&](const char* name, std::string_view value) {
    if (!value.empty()) fields.push_back({name, std::string(value)});
  };
  add(":protocol", request.protocol);
  add(":scheme", uri.scheme());
  add(":authority", uri.host_and_port());
  // A target that is only an authority, such as "example.com:443" for a plain CONNECT, gets no
  // :path. Otherwise an empty path becomes "/", so a bare query "?q" is sent as "/?q".
  if (!uri.scheme().empty() || uri.authority().empty()) {
    add(":path", (uri.path().empty() ? "/" : "") + std::string(uri.path_and_query()));
  }
  std::ranges::move(to_fields(request.headers), std::back_inserter(fields));
  return fields;
}

error::Result<http::ResponseHead> h3_response_to_http_response(const corvel_h3::Headers& fields) {
  if (fields.empty() || fields[0].name != ":status")
    return std::unexpected("the response does not begin with a status");
  return http::ResponseHead{.status = TRY(http::StatusCode::from_text(fields[0].value)),
                            .version = http::Version::http_3,
                            .headers = TRY(from_fields(std::span(fields).subspan(1)))};
}

corvel_h3::Headers to_fields(const http::HeaderMap& headers) {
  corvel_h3::Headers fields;
  for (const auto& [name, values] : headers) {
    // A name with two values gives two fields, which from_fields appends under the one name again.
    for (const http::HeaderValue& value : values)
      fields.push_back({name, std::string(value.bytes())});
  }
  return fields;
}

error::Result<http::HeaderMap> from_fields(std::span<const corvel_h3::Header> fields) {
  http::HeaderMap headers;
  for (const auto& [name, value] : fields) TRY(headers.append(name, value));
  return headers;
}

}  // namespace http3
