#include "api_endpoints/new_registration.h"

#include <stdexcept>

#include "api_endpoints/wording.h"
#include "async/time.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"
#include "url/escape.h"

namespace api_endpoints {
namespace {

using api_request::ApiRequestError;

// Each request makes a device at the service, and without its answer nobody can delete that from
// here. So a slow answer is waited for.
constexpr std::chrono::seconds least_patience{30};

struct DeviceIdentifiersPayload {
  bool multi_user_enabled = true;
  std::optional<identifiers::PhysicalDeviceId> physical_device_id = {};
  std::optional<std::string> hardware_id = {};
  RECORD(DeviceIdentifiersPayload);
};

DESCRIBE_RECORD(DeviceIdentifiersPayload) {
  record.omit_unset();
  record.field("multi_user_enabled", multi_user_enabled);
  record.field("physical_device_id", physical_device_id);
  record.field("hardware_id", hardware_id);
}

struct VaylApiRegistrationPayload {
  std::string type = "macos";
  std::optional<std::string> model;
  std::optional<std::string> name;
  registration::TunnelClientPublicKey key;
  timing::DateTime tos;  // when the terms of service were accepted
  std::optional<uuid::Uuid> gateway_device_id;
  std::optional<std::string> os_version;
  std::optional<std::string> os_version_extra;
  std::optional<std::string> serial_number;
  std::optional<secret::Text> vayl_connector_token;
  registration::RegistrationTunnelKeys tunnel_key_data;
  std::optional<DeviceIdentifiersPayload> identifiers;
  std::optional<std::string> mtls_csr;
  std::optional<std::string> manufacturer;
  RECORD(VaylApiRegistrationPayload);
};

DESCRIBE_RECORD(VaylApiRegistrationPayload) {
  record.omit_unset();
  record.field("type", type);
  record.field("model", model);
  record.field("name", name);
  record.field("key", key);
  record.field("tos", tos);
  record.field("gateway_device_id", gateway_device_id);
  record.field("os_version", os_version);
  record.field("os_version_extra", os_version_extra);
  record.field("serial_number", serial_number);
  record.field("vayl_connector_token", vayl_connector_token);
  record.field("tunnel_key_data", tunnel_key_data).flattened();
  record.field("identifiers", identifiers).flattened();
  record.field("mtls_csr", mtls_csr);
  record.field("manufacturer", manufacturer);
}

std::optional<DeviceIdentifiersPayload> identifiers_of(const RegistrationSetupContext& setup,
                                                       const Attempt& attempt) {
  auto* user = std::get_if<registration::MultiUser>(&setup.device_identifiers);
  if (!user) return std::nullopt;
  if (attempt.omit_identifiers) return DeviceIdentifiersPayload();
  return DeviceIdentifiersPayload{.physical_device_id = user->physical_device_id,
                                  .hardware_id = user->hardware_id};
}

VaylApiRegistrationPayload payload_of(const NewRegistrationRequest& request,
                                      const Attempt& attempt) {
  const auto& setup = request.setup;
  const auto& [jwt, connector] = request.credentials;
  return {
      .model = setup.model,
      .name = setup.name,
      .key = attempt.new_registration->keys.public_key,
      .tos = async::wall_now(),
      .gateway_device_id = setup.gateway_device_id,
      .os_version = setup.os_version,
      .os_version_extra = jwt ? setup.os_version_extra : std::nullopt,
      .serial_number = setup.serial_number,
      .vayl_connector_token = connector.transform([](const auto& param) {
        return std::visit([](const auto& token) { return token.text; }, param);
      }),
      .tunnel_key_data = setup.tunnel_keys,
      .identifiers = identifiers_of(setup, attempt),
      .mtls_csr = setup.persistence.transform([](const auto& key) { return key.csr; }),
      .manufacturer = setup.manufacturer,
  };
}

std::expected<std::optional<users::UserId>, ApiRequestError> owner_of(
    const RegistrationSetupContext& setup) {
  const bool pre_login =
      setup.config && std::holds_alternative<settings::PreLoginConfig>(*setup.config);
  if (!setup.multi_user || pre_login) return std::nullopt;
  if (auto* resolved = std::get_if<registration::Resolved>(&setup.owner)) return resolved->user_id;
  if (std::holds_alternative<registration::FallBackToActiveUser>(setup.owner)) {
    return std::unexpected(api_request::ActiveUserQueryFailed{
        "This feature is not implemented for this operating system"});
  }
  const std::string message = "multi-user registration constructed with RegistrationOwner::System";
  LOG_ERROR_TO("sentry-message", "debug_unreachable: '{}'", message);
  return std::unexpected(api_request::Other{message});
}

}  // namespace

RequestTraits NewRegistrationRequest::traits() const {
  return {
      .session_ctx = api_session::PreRegistration{setup.compliance_environment},
      .auth_method = std::nullopt,
      .api_endpoint =
          credentials.jwt || credentials.connector ? ApiEndpoint::Gatefold : ApiEndpoint::Consumer,
      .is_registration_level = true,
      .expect_registration_mismatch = true,
      .config = {.retry_policy = retry_policy,
                 .timeout = std::max<std::chrono::nanoseconds>(
                     least_patience,
                     dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::api_request)),
                 .repeats_unanswered = false,
                 .conflict_policy = ConflictPolicy::AbortExisting},
  };
}

std::expected<void, ApiRequestError> NewRegistrationRequest::prepare_request_attempt(
    Attempt& next) const {
  auto user_id = TRY(owner_of(setup));
  auto keys = setup.tunnel_keys.generate_keypair();
  if (!keys) {
    return std::unexpected(
        api_request::Other{"keypair generation failed: " + std::string(keys.error().to_text())});
  }
  next.new_registration = {.keys = std::move(*keys), .user_id = user_id};
  return {};
}

Endpoint NewRegistrationRequest::to_endpoint(const Attempt& attempt) const {
  if (!attempt.new_registration)
    throw std::logic_error("to_endpoint for new registration called without a prepared attempt");
  Endpoint endpoint{
      .method = Method::post(), .path = "/v0/reg", .body = record_body(payload_of(*this, attempt))};
  if (credentials.jwt) endpoint.headers = {{"Qz-Access-Jwt-Assertion", credentials.jwt->jwt}};
  if (!credentials.connector) return endpoint;

  if (auto* connector = std::get_if<settings::ConnectorTokenV1>(&*credentials.connector)) {
    const std::string account = url::escape(connector->token.account_tag, R"(/\?#%. )");
    endpoint.path = "v1/accounts/" + account + "/vayl_connector";
  } else {
    endpoint.query = {{"device_mode", "vayl_connector"}};
  }
  return endpoint;
}

bool NewRegistrationRequest::compute_retry_decision(const AttemptFailure& failure,
                                                    Attempt& next) const {
  if (failure.status == 404 && failure.error_code == 2500u) {
    LOG_INFO("Device identifiers not found (2500) — retrying without identifiers");
    next.omit_identifiers = true;
    return true;
  }
  if (failure.status == 409 && failure.error_code == 2081u) {
    LOG_INFO("Registration key conflict (2081) — retrying with new keys");
    return true;
  }
  return false;
}

DESCRIBE_RECORD(ServiceTokenRegistrationResponse) {
  record.field("jwt", jwt);
  record.secret();
}

RequestTraits ServiceTokenRegistrationRequest::traits() const {
  return {
      .session_ctx = api_session::PreRegistration{setup.compliance_environment},
      .auth_method = std::nullopt,
      .api_endpoint = ApiEndpoint::Gatefold,
      .expect_registration_mismatch = true,
      .config = {.retry_policy = Standard(), .conflict_policy = ConflictPolicy::AbortExisting},
  };
}

AccessExchange ServiceTokenRegistrationRequest::access_exchange() const {
  return {AccessExchange::Operation::get_jwt,
          {credentials.client_id, credentials.client_secret, credentials.access_uri}};
}

}  // namespace api_endpoints
