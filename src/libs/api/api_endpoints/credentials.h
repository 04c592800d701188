// Tokens and certificates for a device of an organisation.

#pragma once

#include "api_endpoints/registration_response.h"
#include "api_endpoints/request.h"

namespace api_endpoints {

struct VaylAuthResponse {
  secret::Text token;
  RECORD(VaylAuthResponse);
};

// The token for the organisation's resolver. Every failure is retried.
struct GetAccessTokenRequest {
  static constexpr std::string_view name = "get_access_token";
  using Answer = VaylAuthResponse;

  api_request::RetryPolicy retry_policy;
  api_session::GuildSessionContext gf_session_ctx;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  bool compute_retry_decision(const AttemptFailure&, Attempt&) const { return true; }
};

struct DpSignatureResponse {
  std::string certificate;
  RECORD(DpSignatureResponse);
};

// The client certificate of the mode that only reports posture.
struct DpSignatureRequest {
  static constexpr std::string_view name = "dp_signature";
  using Answer = DpSignatureResponse;

  api_session::GuildSessionContext gf_session_ctx;
  std::string csr;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

struct RenewApiCertificateResponse {
  MtlsCertificate mtls;
  RECORD(RenewApiCertificateResponse);
};

// The client certificate for the device API itself.
struct RenewApiCertificateRequest {
  static constexpr std::string_view name = "renew_api_certificate";
  using Answer = RenewApiCertificateResponse;

  api_session::GuildSessionContext gf_session_ctx;
  std::string csr;
  std::vector<std::uint8_t> csr_public_key_der;  // this and the key's id are not sent
  device_keys::KeyId tpm_key_id;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  bool is_equivalent(const RenewApiCertificateRequest& other) const;
};

// Signs in again without the user, with tokens of the identity provider.
struct SubmitIdpTokenRequest {
  static constexpr std::string_view name = "submit_idp_token";
  using Answer = Done;

  api_session::GuildSessionContext gf_session_ctx;
  secret::Text id_token;
  secret::Text access_token;
  uuid::Uuid sso_request_id;  // not sent

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value&) { return Done(); }
};

// Re-authenticates with the service token, at the access layer.
struct ExecuteAccessReauthRequest {
  static constexpr std::string_view name = "execute_access_reauth";
  using Answer = Done;

  AccessCredentials credentials;
  settings::ComplianceEnvironment compliance_environment = settings::ComplianceEnvironment::Normal;

  RequestTraits traits() const;
  AccessExchange access_exchange() const;
  bool is_equivalent(const ExecuteAccessReauthRequest& other) const;
  static Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_endpoints
