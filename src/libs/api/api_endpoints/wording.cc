#include "api_endpoints/wording.h"

#include <fmt/format.h>

namespace api_endpoints {
namespace {

std::string_view type_name(const json::Value& value) {
  if (value.as_object()) return "map";
  if (value.as_array()) return "sequence";
  if (value.as_string()) return "string";
  return value.as_bool() ? "boolean" : "number";
}

}  // namespace

std::string path_of(std::string_view pattern, const api_session::GuildSessionContext& session) {
  return fmt::format(fmt::runtime(pattern), fmt::arg("account", session.account_id.to_text()),
                     fmt::arg("reg", session.reg_id.to_text()),
                     fmt::arg("uuid", session.reg_id.format_uuid()));
}

JsonBody json_body(const json::Value& value) {
  std::string text = value.to_json();
  return {secret::Text::take(text)};
}

Read<Done> read_null(const json::Value& result, std::string_view expected) {
  if (result.is_null()) return Done();
  return std::unexpected(record::ReadError{
      .message = fmt::format("invalid type: {}, expected {}", type_name(result), expected)});
}

}  // namespace api_endpoints
