#include "api_endpoints/credentials.h"

#include "api_endpoints/wording.h"
#include "record/describe.h"

namespace api_endpoints {
namespace {

struct SubmitIdpTokenPayload {
  secret::Text id_token;
  secret::Text access_token;
  RECORD(SubmitIdpTokenPayload);
};

DESCRIBE_RECORD(SubmitIdpTokenPayload) {
  record.field("id_token", id_token);
  record.field("access_token", access_token);
}

}  // namespace

DESCRIBE_RECORD(VaylAuthResponse) {
  record.field("token", token);
  record.secret();
}

RequestTraits GetAccessTokenRequest::traits() const {
  return {.session_ctx = gf_session_ctx,
          .config = {.retry_policy = retry_policy, .conflict_policy = ConflictPolicy::Coalesce}};
}

Endpoint GetAccessTokenRequest::to_endpoint(const Attempt&) const {
  return {.path = path_of("/v0/accounts/{account}/reg/{reg}/auth", gf_session_ctx)};
}

// ---- Certificates ----

DESCRIBE_RECORD(DpSignatureResponse) { record.field("certificate", certificate); }

RequestTraits DpSignatureRequest::traits() const {
  return {.session_ctx = gf_session_ctx, .config = {.retry_policy = Standard()}};
}

Endpoint DpSignatureRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = path_of("/v0/accounts/{account}/reg/{reg}/client_certificates", gf_session_ctx),
          .body = json_body(json::Object{{"csr", csr}})};
}

DESCRIBE_RECORD(RenewApiCertificateResponse) { record.field("mtls", mtls); }

RequestTraits RenewApiCertificateRequest::traits() const {
  return {.session_ctx = gf_session_ctx,
          .config = {.retry_policy = Standard(), .conflict_policy = ConflictPolicy::Restrictive}};
}

Endpoint RenewApiCertificateRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = path_of("/v1/accounts/{account}/reg/{reg}/api-certificate/renew", gf_session_ctx),
          .body = json_body(json::Object{{"mtls_csr", csr}})};
}

bool RenewApiCertificateRequest::is_equivalent(const RenewApiCertificateRequest& other) const {
  return gf_session_ctx.reg_id == other.gf_session_ctx.reg_id && csr == other.csr;
}

// ---- Signing in again ----

RequestTraits SubmitIdpTokenRequest::traits() const {
  return {.session_ctx = gf_session_ctx, .config = {.retry_policy = NoRetry()}};
}

Endpoint SubmitIdpTokenRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = path_of("/v1/accounts/{account}/reg/{reg}/access/silent-reauth", gf_session_ctx),
          .body = record_body(SubmitIdpTokenPayload{id_token, access_token})};
}

RequestTraits ExecuteAccessReauthRequest::traits() const {
  return {
      .session_ctx = api_session::PreRegistration{compliance_environment},
      .auth_method = std::nullopt,
      .api_endpoint = ApiEndpoint::Gatefold,
      .config = {.retry_policy = Standard(), .conflict_policy = ConflictPolicy::Restrictive},
  };
}

AccessExchange ExecuteAccessReauthRequest::access_exchange() const {
  return {AccessExchange::Operation::reauth, credentials};
}

bool ExecuteAccessReauthRequest::is_equivalent(const ExecuteAccessReauthRequest& other) const {
  return credentials.access_uri == other.credentials.access_uri &&
         credentials.client_id == other.credentials.client_id;
}

Read<Done> ExecuteAccessReauthRequest::read_answer(const json::Value& result) {
  return read_null(result, "unit");
}

}  // namespace api_endpoints
