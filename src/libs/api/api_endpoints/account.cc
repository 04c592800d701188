#include "api_endpoints/account.h"

#include "api_endpoints/wording.h"
#include "record/describe.h"

namespace api_endpoints {

RequestTraits GetDevicesRequest::traits() const {
  return {.session_ctx = session_ctx, .config = {.retry_policy = retry_policy}};
}

Endpoint GetDevicesRequest::to_endpoint(const Attempt&) const {
  return {.path = "/v0/reg/" + session_ctx.reg_id.to_text() + "/account/devices"};
}

auto GetDevicesRequest::read_answer(const json::Value& result) -> Read<Answer> {
  return record::from_value<Answer>(result);
}

RequestTraits GetCertificates::traits() const {
  return {.session_ctx = gf_session_ctx,
          .auth_method = AuthMethod::ExpandedToken,
          .config = {.retry_policy = Critical(), .conflict_policy = ConflictPolicy::AbortExisting}};
}

Endpoint GetCertificates::to_endpoint(const Attempt&) const {
  return {.path = path_of("v0/accounts/{account}/certificates", gf_session_ctx)};
}

auto GetCertificates::read_answer(const json::Value& result) -> Read<Answer> {
  return record::from_value<Answer>(result);
}

DESCRIBE_RECORD(EmergencyDisconnectResponse) {
  record.field("disconnect", disconnect);
  record.field("timestamp", timestamp);
  record.field("polling_frequency_seconds", polling_frequency_seconds);
}

RequestTraits GetEmergencyDisconnect::traits() const {
  return {.session_ctx = gf_session_ctx,
          .auth_method = AuthMethod::ExpandedToken,
          .config = {.retry_policy = Critical(), .conflict_policy = ConflictPolicy::AbortExisting}};
}

Endpoint GetEmergencyDisconnect::to_endpoint(const Attempt&) const {
  return {.path = path_of("/v0/accounts/{account}/devices/resilience/disconnect", gf_session_ctx)};
}

DESCRIBE_RECORD(SelectedVirtualNetwork) {}

RequestTraits SetVirtualNetworksRequest::traits() const {
  return {.session_ctx = gf_session_ctx, .config = {.retry_policy = retry_policy}};
}

Endpoint SetVirtualNetworksRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::patch(),
          .path = path_of("v0/accounts/{account}/reg/{uuid}/virtualnetworks/", gf_session_ctx) +
                  vnet_id.to_text()};
}

}  // namespace api_endpoints
