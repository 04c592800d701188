/*
 * Fetches a registration's posture rules and reports check results, both under the account and
 * registration in gf_session_ctx.
 */
#include "api_endpoints/posture.h"

#include "api_endpoints/wording.h"

namespace api_endpoints {

RequestTraits GetPostureRulesRequest::traits() const {
  return {.session_ctx = gf_session_ctx,
          .config = {.retry_policy = Critical(), .conflict_policy = ConflictPolicy::AbortExisting}};
}

Endpoint GetPostureRulesRequest::to_endpoint(const Attempt&) const {
  return {.path = path_of("/v0/accounts/{account}/reg/{reg}/posture", gf_session_ctx)};
}

auto GetPostureRulesRequest::read_answer(const json::Value& result) -> Read<Answer> {
  return device_posture::read_posture_rules(result);
}

RequestTraits PatchPostureRulesRequest::traits() const {
  // Only the report asks for log_request; the retry and conflict policies match those of the
  // fetch.
  return {.session_ctx = gf_session_ctx,
          .config = {.retry_policy = Critical(),
                     .log_request = true,
                     .conflict_policy = ConflictPolicy::AbortExisting}};
}

Endpoint PatchPostureRulesRequest::to_endpoint(const Attempt&) const {
  // Neither path nor body depends on the attempt, so a retry sends the same results again, not
  // newer ones.
  return {.method = Method::patch(),
          .path = path_of("/v0/accounts/{account}/reg/{reg}/check", gf_session_ctx),
          .body = JsonBody{secret::Text(device_posture::to_json_string(results))}};
}

}  // namespace api_endpoints
