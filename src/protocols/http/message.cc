#include "http/message.h"

#include <utility>

#include "error/try.h"
#include "text/enum_table.h"

namespace http {

std::string_view to_text(Version version) {
  constexpr text::EnumTable<Version> texts{
      {"HTTP/0.9", "HTTP/1.0", "HTTP/1.1", "HTTP/2.0", "HTTP/3.0"}};
  return texts[version];
}

std::expected<Request, SyntaxError> Request::create(Method method, std::string_view uri) {
  Request request;
  request.method = std::move(method);
  request.uri = TRY(Uri::from_text(uri));
  return request;
}

}  // namespace http
