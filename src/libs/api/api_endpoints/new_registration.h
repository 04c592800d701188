// The requests that enrol a device.

#pragma once

#include "api_endpoints/registration_response.h"
#include "api_endpoints/request.h"
#include "registration/access_jwt.h"
#include "registration/registration_owner.h"
#include "settings/connector_token.h"

namespace api_endpoints {

// A key in the hardware that waits for its certificate.
struct PendingHardwareKey {
  device_keys::KeyId key_id;
  std::vector<std::uint8_t> public_key_der;
  std::string csr;  // PEM
};

// Values collected before an enrolment. They are returned with the answer, inside the request.
struct RegistrationSetupContext {
  std::optional<PendingHardwareKey> persistence = {};  // not set: the key store only
  std::optional<std::string> name = {};
  std::optional<std::string> model = {};
  std::optional<std::string> manufacturer = {};
  std::optional<std::string> serial_number = {};
  std::optional<std::string> os_version = {};
  std::optional<std::string> os_version_extra = {};  // only sent beside a sign-in token
  std::optional<settings::Config> config = {};
  registration::DeviceIdentifiers device_identifiers = {};
  registration::RegistrationTunnelKeys tunnel_keys = {};
  registration::RegistrationOwner owner = {};
  settings::ComplianceEnvironment compliance_environment = settings::ComplianceEnvironment::Normal;
  bool multi_user = false;
  std::optional<uuid::Uuid> gateway_device_id = {};
};

// Without a token of either kind, the device enrols as a consumer's.
struct NewRegistrationCredentials {
  std::optional<registration::AccessJwt> jwt = {};
  std::optional<settings::VaylConnectorTokenParam> connector = {};
};

// Each attempt has new keys: those of the last come with the answer, as its attempt_context.
struct NewRegistrationRequest {
  static constexpr std::string_view name = "new_registration";
  using Answer = VaylRegistrationResponse;

  api_request::RetryPolicy retry_policy = api_request::Critical();
  RegistrationSetupContext setup = {};
  NewRegistrationCredentials credentials = {};
  registration::RegistrationAuthMethod auth_method = {};  // not sent

  RequestTraits traits() const;
  std::expected<void, api_request::ApiRequestError> prepare_request_attempt(Attempt& next) const;
  Endpoint to_endpoint(const Attempt& attempt) const;
  bool compute_retry_decision(const AttemptFailure& failure, Attempt& next) const;
  static Read<Answer> read_answer(const json::Value& result) {
    return Answer::read_what_counts(result);
  }
};

struct ServiceTokenRegistrationResponse {
  registration::AccessJwt jwt;
  RECORD(ServiceTokenRegistrationResponse);
};

// Gets the sign-in token for a NewRegistrationRequest from the access layer.
struct ServiceTokenRegistrationRequest {
  static constexpr std::string_view name = "service_token_registration";
  using Answer = ServiceTokenRegistrationResponse;

  api_session::ServiceTokenCredentials credentials;
  RegistrationSetupContext setup = {};

  RequestTraits traits() const;
  AccessExchange access_exchange() const;
};

}  // namespace api_endpoints
