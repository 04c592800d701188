#include "api_endpoints/request.h"

#include <fmt/format.h>

namespace api_endpoints {

std::string Endpoint::to_debug() const {
  std::string text = method.to_text() + " " + path;
  for (char separator = '?'; const auto& [key, value] : query)
    text += fmt::format("{}{}={}", std::exchange(separator, '&'), key, value);
  for (const auto& [name, value] : headers) text += fmt::format(" {}: <REDACTED>", name);
  return text;
}

ApiEndpoint RequestTraits::endpoint_in_use() const {
  if (api_endpoint) return *api_endpoint;
  const auto id = session_ctx.reg_id();
  return id && id->is_team() ? ApiEndpoint::Gatefold : ApiEndpoint::Consumer;
}

ApiRequest::Kind::Kind(std::string_view kind_name, RequestTraits kind_traits, bool goes_to_access)
    : name(kind_name), traits(std::move(kind_traits)), is_access(goes_to_access) {}

ApiRequest::Kind::~Kind() = default;

std::string ApiRequest::to_debug() const { return fmt::format("\"{}\"", name()); }

}  // namespace api_endpoints
