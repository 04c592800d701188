#include "api_endpoints/registration_upkeep.h"

#include "api_endpoints/wording.h"
#include "error/try.h"
#include "record/describe.h"

namespace api_endpoints {
namespace {

std::string registration_path(const identifiers::RegistrationId& id,
                              const std::optional<identifiers::AccountId>& account) {
  if (id.is_team() && account) return "/v1/accounts/" + account->to_text() + "/reg/" + id.to_text();
  return "/v0/reg/" + id.to_text();
}

std::string registration_path(const api_session::RegistrationContext& context) {
  return registration_path(context.reg_id(), context.account_id());
}

Query configuration_query(const std::optional<std::string>& alternate_network) {
  Query query = {{"dex_tests_version", "1"}};
  if (alternate_network) query.emplace_back("network", *alternate_network);
  return query;
}

RequestTraits switch_traits(const api_session::SecretsOnlySessionContext& stored,
                            const api_request::RetryPolicy& retry_policy) {
  return {
      .session_ctx = stored.session,
      .is_registration_level = true,
      .expect_registration_mismatch = true,
      .config = {.retry_policy = retry_policy, .conflict_policy = ConflictPolicy::AbortExisting},
  };
}

Endpoint switch_endpoint(const identifiers::RegistrationId& id) {
  return {.path = registration_path(id, std::nullopt), .query = configuration_query(std::nullopt)};
}

}  // namespace

// ---- Fetching ----

RequestTraits GetRegistrationConfigRequest::traits() const {
  return {
      .session_ctx = context.to_maybe_session_ctx(),
      .is_registration_level = true,
      .config = {.retry_policy = Standard(), .conflict_policy = ConflictPolicy::AbortExisting},
  };
}

Endpoint GetRegistrationConfigRequest::to_endpoint(const Attempt&) const {
  return {.path = registration_path(context), .query = configuration_query(alternate_network)};
}

GetConfigToSwitchRegistrationRequest GetConfigToSwitchRegistrationRequest::from_secrets(
    const registration::RegistrationSecrets& secrets, std::optional<settings::Config> config) {
  return {.session = api_session::SecretsOnlySessionContext::from_secrets(secrets),
          .config = std::move(config)};
}

RequestTraits GetConfigToSwitchRegistrationRequest::traits() const {
  return switch_traits(session, retry_policy);
}

Endpoint GetConfigToSwitchRegistrationRequest::to_endpoint(const Attempt&) const {
  return switch_endpoint(session.session.reg_id);
}

RequestTraits GetRegConfigForUserSwitchRequest::traits() const {
  return switch_traits(api_session::SecretsOnlySessionContext::from_secrets(secrets), retry_policy);
}

Endpoint GetRegConfigForUserSwitchRequest::to_endpoint(const Attempt&) const {
  return switch_endpoint(secrets.registration_id);
}

// ---- New keys ----

std::expected<RotateKeysRequest, cert_utils::BoringCertError> RotateKeysRequest::from_registration(
    const registration::Registration& registration,
    registration::RegistrationTunnelKeys tunnel_keys) {
  auto keys = TRY(tunnel_keys.generate_keypair());
  const auto& old = registration.secrets;
  return RotateKeysRequest{
      .context = api_session::session_of(registration),
      .tunnel_keys = tunnel_keys,
      .secrets = {.keys = std::move(keys),
                  .registration_persistence = old.registration_persistence,
                  .auth_method = old.stored_auth_method,
                  .user_id = old.user_id,
                  .compliance_environment = old.compliance_environment,
                  .api_token = old.api_token},
  };
}

RequestTraits RotateKeysRequest::traits() const {
  return {
      .session_ctx = context.to_maybe_session_ctx(),
      .is_registration_level = true,
      .config = {.retry_policy = retry_policy,
                 .repeats_unanswered = false,
                 .conflict_policy = ConflictPolicy::Restrictive},
  };
}

Endpoint RotateKeysRequest::to_endpoint(const Attempt&) const {
  return {
      .method = Method::patch(),
      .path = registration_path(context),
      .query = configuration_query(alternate_network),
      .body = json_body(json::Object{{"type", "macos"},
                                     {"key", secrets.keys.public_key.to_text()},
                                     {"key_type", record::text_of(tunnel_keys.key_type)},
                                     {"tunnel_type", record::text_of(tunnel_keys.tunnel_type)}}),
  };
}

bool RotateKeysRequest::is_equivalent(const RotateKeysRequest& other) const {
  return context.reg_id() == other.context.reg_id() &&
         tunnel_keys.tunnel_type == other.tunnel_keys.tunnel_type &&
         alternate_network == other.alternate_network;
}

// ---- What the device says of itself ----

DESCRIBE_RECORD(VaylApiRegistrationPatchPayload) {
  record.omit_unset();
  record.field("name", name);
  record.field("os_version", os_version);
  record.field("os_version_extra", os_version_extra);
  record.field("serial_number", serial_number);
  record.field("mac_address", mac_address);
  record.field("manufacturer", manufacturer);
  record.field("model", model);
}

RequestTraits PatchRegistrationRequest::traits() const {
  return {
      .session_ctx = gf_session_ctx,
      .is_registration_level = true,
      .config = {.retry_policy = Standard(), .conflict_policy = ConflictPolicy::AbortExisting},
  };
}

Endpoint PatchRegistrationRequest::to_endpoint(const Attempt&) const {
  return {
      .method = Method::patch(),
      .path = registration_path(gf_session_ctx.reg_id, gf_session_ctx.account_id),
      .query = configuration_query(alternate_network),
      .body = record_body(updates),
  };
}

// ---- Deleting ----

// Repeated until the service answers: the device has already forgotten the registration, so nobody
// could ask for this again.
RequestTraits DeleteRegistrationRequest::traits() const {
  const api_request::Custom until_answered{
      .backoff = backoff::Exponential{.min_delay = std::chrono::seconds(2),
                                      .max_delay = std::chrono::minutes(15),
                                      .jitter = true},
      .max_rate_limit_attempts = std::numeric_limits<std::uint8_t>::max()};
  return {
      .session_ctx = context.to_maybe_session_ctx(),
      .expect_registration_mismatch = true,
      .config = {.retry_policy = until_answered},
  };
}

Endpoint DeleteRegistrationRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::delete_(), .path = registration_path(context), .expects_no_body = true};
}

Read<Done> DeleteRegistrationRequest::read_answer(const json::Value& result) {
  return read_null(result, "unit struct DeleteRegistrationResponse");
}

}  // namespace api_endpoints
