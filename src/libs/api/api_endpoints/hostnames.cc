#include "api_endpoints/hostnames.h"

#include "api_endpoints/wording.h"
#include "record/describe.h"

namespace api_endpoints {
namespace {

using api_session::GuildSessionContext;

RequestTraits traits_of(const GuildSessionContext& session) {
  return {.session_ctx = session, .config = {.retry_policy = NoRetry()}};
}

std::string collection(const GuildSessionContext& session) {
  return path_of("/v1/accounts/{account}/registrations/{uuid}/hostnames", session);
}

}  // namespace

DESCRIBE_RECORD(DeviceHostname) {
  record.field("id", id);
  record.field("hostname", hostname);
  record.field("canonical", canonical);
}

RequestTraits ListDeviceHostnamesRequest::traits() const { return traits_of(gf_session_ctx); }

Endpoint ListDeviceHostnamesRequest::to_endpoint(const Attempt&) const {
  return {.path = collection(gf_session_ctx)};
}

auto ListDeviceHostnamesRequest::read_answer(const json::Value& result) -> Read<Answer> {
  return record::from_value<Answer>(result);
}

RequestTraits CreateDeviceHostnameRequest::traits() const { return traits_of(gf_session_ctx); }

Endpoint CreateDeviceHostnameRequest::to_endpoint(const Attempt&) const {
  json::Object body{{"hostname", hostname}};
  if (canonical) body["canonical"] = *canonical;
  return {.method = Method::post(), .path = collection(gf_session_ctx), .body = json_body(body)};
}

RequestTraits UpdateDeviceHostnameRequest::traits() const { return traits_of(gf_session_ctx); }

Endpoint UpdateDeviceHostnameRequest::to_endpoint(const Attempt&) const {
  json::Object body;
  if (rename) body["hostname"] = *rename;
  if (canonical) body["canonical"] = true;
  return {.method = Method::patch(),
          .path = collection(gf_session_ctx) + "/" + hostname_id.to_text(),
          .body = json_body(body)};
}

RequestTraits DeleteDeviceHostnameRequest::traits() const { return traits_of(gf_session_ctx); }

Endpoint DeleteDeviceHostnameRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::delete_(),
          .path = collection(gf_session_ctx) + "/" + hostname_id.to_text()};
}

auto DeleteDeviceHostnameRequest::read_answer(const json::Value& result) -> Read<Answer> {
  return record::from_value<Answer>(result);
}

}  // namespace api_endpoints
