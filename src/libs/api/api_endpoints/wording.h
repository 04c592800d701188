// Helpers for the source files of request kinds: building paths and bodies, reading answers.

#pragma once

#include <string>
#include <string_view>

#include "api_endpoints/request.h"

namespace api_endpoints {

using api_request::BestEffort;
using api_request::ConflictPolicy;
using api_request::Critical;
using api_request::NoRetry;
using api_request::PersistencePolicy;
using api_request::Standard;
using http::Method;

// `pattern` with the session's ids in place of {account}, {reg} (with "t.") and {uuid} (without).
std::string path_of(std::string_view pattern, const api_session::GuildSessionContext& session);

JsonBody json_body(const json::Value& value);
inline JsonBody json_body(json::Object members) {
  return json_body(json::Value(std::move(members)));
}
template <class T>
JsonBody record_body(const T& value) {
  return {record::to_secret_json(value)};
}

// Fails for every result but null. `expected` is for the error's text.
Read<Done> read_null(const json::Value& result, std::string_view expected);

}  // namespace api_endpoints
