// Fetching, changing and deleting a registration. `alternate_network` is the managed network that
// the device is in: the policy in the answer is the one for it.

#pragma once

#include "api_endpoints/registration_response.h"
#include "api_endpoints/request.h"

namespace api_endpoints {

struct GetRegistrationConfigRequest {
  static constexpr std::string_view name = "get_registration_config";
  using Answer = VaylRegistrationResponse;

  api_session::RegistrationContext context;
  std::optional<std::string> alternate_network = {};

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

// Fetches a parked registration before it becomes active again.
struct GetConfigToSwitchRegistrationRequest {
  static constexpr std::string_view name = "get_config_to_switch_registration";
  using Answer = VaylRegistrationResponse;

  api_request::RetryPolicy retry_policy = api_request::Standard();
  api_session::SecretsOnlySessionContext session;
  std::optional<settings::Config> config = {};  // not sent

  static GetConfigToSwitchRegistrationRequest from_secrets(
      const registration::RegistrationSecrets& secrets, std::optional<settings::Config> config);

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

// The same for a registration of another user.
struct GetRegConfigForUserSwitchRequest {
  static constexpr std::string_view name = "get_reg_config_for_user_switch";
  using Answer = VaylRegistrationResponse;

  api_request::RetryPolicy retry_policy = api_request::Standard();
  registration::RegistrationSecrets secrets;
  std::optional<settings::Config> config = {};  // not sent

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

struct RotateKeysRequest {
  static constexpr std::string_view name = "rotate_keys";
  using Answer = VaylRegistrationResponse;

  api_session::RegistrationContext context;
  api_request::RetryPolicy retry_policy = api_request::Standard();
  registration::RegistrationTunnelKeys tunnel_keys;
  RegistrationInputs secrets;  // with the new keys: for build_registration(), once it is answered
  std::optional<std::string> alternate_network = {};

  // Generates the new keys.
  static std::expected<RotateKeysRequest, cert_utils::BoringCertError> from_registration(
      const registration::Registration& registration,
      registration::RegistrationTunnelKeys tunnel_keys);

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  bool is_equivalent(const RotateKeysRequest& other) const;
  static Read<Answer> read_answer(const json::Value& result) {
    return Answer::read_what_counts(result);
  }
};

// Changes to a registration. Members that are not set leave it as it is.
struct VaylApiRegistrationPatchPayload {
  std::optional<std::string> name = {};
  std::optional<std::string> os_version = {};
  std::optional<std::string> os_version_extra = {};
  std::optional<std::string> serial_number = {};
  std::optional<std::string> mac_address = {};
  std::optional<std::string> manufacturer = {};
  std::optional<std::string> model = {};
  RECORD(VaylApiRegistrationPatchPayload);
};

struct PatchRegistrationRequest {
  static constexpr std::string_view name = "patch_registration";
  using Answer = VaylRegistrationResponse;

  api_session::GuildSessionContext gf_session_ctx;
  VaylApiRegistrationPatchPayload updates = {};
  std::optional<std::string> alternate_network = {};

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

struct DeleteRegistrationRequest {
  static constexpr std::string_view name = "delete_registration";
  using Answer = Done;

  api_session::RegistrationContext context;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_endpoints
