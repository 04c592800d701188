/*
 * Fetches the config of another user's stored registration and puts that registration into force.
 * begin() sends the request and on_fetched() takes the answer, which either activates the
 * registration or ends in fall_back(). That uses the stale config if there is one, and otherwise
 * tries once more with the Critical retry policy before it reports the registration as missing.
 */
#include "actor_configuration/user_switch.h"

#include "actor_configuration/settings_sync.h"
#include "events/log.h"

namespace actor_configuration {

using registration::Registration;

void UserSwitch::begin(Request request, StaleConfig stale) {
  api_.spawn(std::move(request), [this, stale = std::move(stale)](auto answered) {
    return on_fetched(std::move(answered), stale);
  });
}

Task<IpcResponse> UserSwitch::on_fetched(Answered<Request> answered, StaleConfig stale) {
  const Request& request = *answered.request;
  if (!answered.result) {
    const auto& error = answered.result.error();
    if (auto reason = invalidation_in(error)) {
      // The device API has given a reason why the registration is invalid, so neither the stale
      // config nor another attempt is used.
      co_await active_.handle_invalidated(request.secrets, request.config, *reason);
    } else if (!is_cancelled(error)) {
      LOG_ERROR(
          "Failed to get registration config on user switch. Applying registration without updated "
          "config from API.");
      co_await fall_back(request, std::move(stale));
    }
    // The asker is told of the failed fetch even if the fallback has put the stale config into
    // force.
    co_return IpcStatus::of(error);
  }

  auto secrets = request.secrets;
  // Must come before the conversion below, which moves the answer away.
  api_endpoints::VaylRegistrationResponseSecrets::from_response(*answered.result)
      .apply_override_codes(secrets);
  auto config = std::move(*answered.result).into_registration_config(request.config);
  if (!config) {
    LOG_WARN(
        "Failed to convert API response to RegistrationConfig for user switch; applying stale "
        "fallback")
        .with("err", config.error());
    co_await fall_back(request, std::move(stale));
    co_return IpcStatus::InvalidApiResponse;
  }
  LOG_INFO("Applying user switch registration from carried secrets")
      .with("org", config->organization())
      .with("config_name", config->config_name());
  auto status = co_await active_.activate_parked(
      Registration::new_from_components(std::move(secrets), *std::move(config)));
  if (status == IpcStatus::Success) co_await sync_.sync_registration_state();
  co_return status;
}

Task<> UserSwitch::fall_back(Request request, StaleConfig stale) {
  if (stale) {
    // Marked as due for refresh, because this config may be out of date.
    co_await active_.activate_parked(
        *due_for_refresh(Registration::new_from_components(request.secrets, *std::move(stale))));
  } else if (std::holds_alternative<api_request::Standard>(request.retry_policy)) {
    LOG_WARN(
        "No stale config to apply for user switch fallback; re-spawning request with Critical "
        "retry policy");
    // The policy doubles as the record of the attempt: Standard becomes Critical here, and a
    // Critical request that fails takes the last branch, so this cannot loop.
    request.retry_policy = api_request::Critical();
    begin(std::move(request), std::nullopt);
  } else {
    LOG_ERROR(
        "No stale config to apply for user switch fallback after all retry phases; falling back to "
        "missing registration");
    state_.registration.send(registration::Missing{registration::SwitchingRegistration()});
  }
}

}  // namespace actor_configuration
