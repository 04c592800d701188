// Requests and responses, whichever version of HTTP carries them.
//
//   auto request = TRY(Request::create(Method::post(), "https://example.com/report"));
//   TRY(request.headers.append("content-type", "application/json"));
//   request.body = Body(std::move(json));

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/byte_stream.h"
#include "http/body.h"
#include "http/headers.h"
#include "http/method.h"
#include "http/status.h"
#include "http/uri.h"

namespace http {

enum class Version : std::uint8_t { http_0_9, http_1_0, http_1_1, http_2, http_3 };
std::string_view to_text(Version version);  // "HTTP/1.1", "HTTP/2.0"

struct RequestHead {
  Method method;
  Uri uri;
  Version version = Version::http_1_1;
  HeaderMap headers;
  std::string protocol;  // of an extended CONNECT (RFC 8441), else empty
};

struct Request : RequestHead {
  static std::expected<Request, SyntaxError> create(Method method, std::string_view uri);

  Body body;
};

struct ResponseHead {
  StatusCode status;
  Version version = Version::http_1_1;
  HeaderMap headers;

  // HTTP/1 only.
  std::optional<std::string> reason;   // unless it is the canonical one
  std::size_t head_size = 0;           // on the wire
  std::vector<std::string> spellings;  // of the names, line by line, where that was asked for
};

struct Response : ResponseHead {
  Body body;
  // After a 101, or a CONNECT that was accepted: the bytes that follow, both ways. Else null.
  std::unique_ptr<async::ByteStream> upgraded;
};

}  // namespace http
