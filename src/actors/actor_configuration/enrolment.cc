/*
 * Enrols this Mac, on a client's request or unattended with the service token from the settings,
 * and either activates the new registration or has the device deleted again. Each attempt takes a
 * number from begin(), which also puts the state to NewInProgress; answers carry that number back,
 * so late ones can be told from the current one. The unattended way has two steps, a sign-in that
 * yields a JWT and then the same request that clients cause. Two separate pauses slow down
 * repetition, one after failed attempts and one after registrations that did not last.
 */
#include "actor_configuration/enrolment.h"

#include "actor_configuration/device_facts.h"
#include "actor_configuration/hardware_key.h"
#include "actor_configuration/posture.h"
#include "error/try.h"
#include "events/log.h"
#include "managed_policy/policy_file.h"
#include "settings/global_configuration.h"
#include "settings_manager/local_policy.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {

using namespace std::chrono_literals;
using api_endpoints::NewRegistrationRequest;
using api_endpoints::ServiceTokenRegistrationRequest;
using registration::Invalidated;
using registration::Registration;

namespace {

constexpr Invalidated api_mismatch{registration::RegistrationInvalidatedReason::ApiMismatch};
constexpr Invalidated persistence_mismatch{
    registration::RegistrationInvalidatedReason::PersistenceMismatch};

// Runs from one failed attempt to the next and starts anew after a success.
constexpr backoff::Exponential between_attempts{
    .min_delay = 30s, .max_delay = 15min, .jitter = true};
constexpr backoff::Exponential between_futile_enrolments{
    .min_delay = 1min, .max_delay = 6h, .jitter = true};
constexpr auto least_life = 1h;  // of a registration that was worth its enrolment

// Checks that the answer is about the keys that were sent. Logs why it is of no use.
Task<Outcome<Registration>> registration_from(Answered<NewRegistrationRequest> answered) {
  const auto& setup = answered.request->setup;
  const auto& attempt = answered.attempt_context;
  auto& response = *answered.result;
  // The attempt context holds the keys that were made for this request. Without them the answer
  // can neither be checked nor be turned into a registration.
  if (!attempt) {
    LOG_ERROR("NewRegistration response missing prepared attempt context");
    co_return std::unexpected(IpcStatus::CriticalError);
  }
  if (response.fault) {
    LOG_ERROR("Failed to read NewRegistration response").with("err", *response.fault);
    co_return std::unexpected(IpcStatus::InvalidApiResponse);
  }
  if (response.key != attempt->keys.public_key.to_text()) {
    LOG_WARN("NewRegistration response key mismatch")
        .with("response_key", response.key)
        .with("request_key", attempt->keys.public_key);
    co_return std::unexpected(IpcStatus::CriticalError);
  }
  // Must be taken before the next statement, which moves the response away.
  auto pieces = api_endpoints::VaylRegistrationResponseSecrets::from_response(response);
  auto config = std::move(response).into_registration_config(setup.config);
  if (!config) {
    LOG_ERROR("Failed to convert NewRegistration response to Registration")
        .with("err", config.error());
    co_return std::unexpected(IpcStatus::CriticalError);
  }

  api_endpoints::RegistrationInputs inputs{.keys = attempt->keys,
                                           .registration_persistence = registration::KeyStoreOnly(),
                                           .auth_method = answered.request->auth_method,
                                           .user_id = attempt->user_id,
                                           .compliance_environment = setup.compliance_environment};
  // KeyStoreOnly above holds unless a hardware key was sent. Then the certificate in the answer
  // has to fit that key, or the whole registration is refused.
  if (setup.persistence) {
    inputs.registration_persistence = CO_TRY(co_await upgrade_registration_persistence(
        *setup.persistence, pieces.mtls_certificate, config->registration_id));
  }
  co_return build_registration(*std::move(config), std::move(inputs), std::move(pieces));
}

// The secrets with which the new device can be deleted, if the answer has them.
std::optional<registration::RegistrationSecrets> secrets_for_deletion(
    const Answered<NewRegistrationRequest>& answered) {
  // Reads the raw response instead of a finished Registration, so that a device can be deleted
  // even if registration_from() rejects the answer.
  const auto& response = *answered.result;
  const auto& setup = answered.request->setup;
  registration::RegistrationSecrets secrets{.compliance_environment = setup.compliance_environment};
  // The text of the id decides which kind it is. One that parses as neither kind leaves nothing to
  // address a deletion to.
  if (auto team = identifiers::GuildRegistrationId::from_text(response.id)) {
    secrets.registration_id = *team;
  } else if (auto own = identifiers::ConsumerRegistrationId::from_text(response.id)) {
    secrets.registration_id = *own;
  } else {
    return std::nullopt;
  }
  if (!response.token) return std::nullopt;
  secrets.api_token = *response.token;
  if (!setup.persistence || !response.mtls) return secrets;
  // A certificate that does not validate against the key is left out, and the secrets are returned
  // with the token alone.
  if (auto certificate =
          validate_server_mtls_cert(response.mtls->certificate, setup.persistence->public_key_der))
    secrets.registration_persistence =
        registration::Hardware{setup.persistence->key_id, *certificate};
  return secrets;
}

Task<IpcResponse> outcome_of_enrolment(
    async::WatchReceiver<registration::RegistrationState> state) {
  // changed() yields false when no further change can come; the last value then decides. If no
  // attempt was begun, the state is not NewInProgress and the outcome is known at once.
  while (std::holds_alternative<registration::NewInProgress>(state.value()))
    if (!co_await state.changed()) break;
  co_return state.value().get_registration() ? IpcStatus::Success : IpcStatus::OtherError;
}

}  // namespace

Enrolment::Enrolment(State& state, ApiRequests& api, ActiveRegistration& active,
                     DeviceDeletions& device_deletions, Posture& posture, bus::Inbox& inbox)
    : state_(state),
      api_(api),
      active_(active),
      device_deletions_(device_deletions),
      posture_(posture),
      retries_(between_attempts),
      futile_pauses_(between_futile_enrolments) {
  serve(inbox, this, &Enrolment::on_new_registration);
  serve(inbox, this, &Enrolment::on_guild_registration);
  serve(inbox, this, &Enrolment::on_connector_registration);
  inbox.handle(this, &Enrolment::on_network_changed);
}

// ---- On request ----

Served Enrolment::on_new_registration(ConfigRequest<request::NewRegistration> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_no_registration());
  CO_TRY(state_.ensure_none_is_awaited());
  CO_TRY(co_await state_.ensure_keychain_works());
  if (auto token = service_token()) {  // a consumer's registration would not fit the settings
    // Must come before the pause is lifted, since the review may set one. It also uses up
    // enrolled_at_, so the second review, in next_chance(), returns early and cannot bring the
    // pause back.
    review_last_enrolment(*token);
    futile_until_ = {};  // whoever asks may just have removed the cause
    co_await enrol_with_service_token();
    co_return StateRequestOutcome::deferred(outcome_of_enrolment(state_.registration.subscribe()));
  }
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  // The preferences may name an organisation that the user has failed to join. With it the next
  // change of the settings would end this registration.
  CO_TRY(outcome_of(
      co_await state_.manager.update_user_prefs_with(settings_manager::forget_organization())));
  auto keys =
      registration::RegistrationTunnelKeys::for_protocol(state_.settings()->vayl_tunnel_protocol);
  co_return call({.setup = {.tunnel_keys = keys}, .auth_method = registration::Consumer()});
}

Served Enrolment::on_guild_registration(ConfigRequest<request::GuildRegistration> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_no_registration());
  auto jwt = registration::AccessJwt::parse(message.request.value.reveal());
  // The token is parsed before the settings are touched, so a malformed one changes nothing.
  if (!jwt) co_return IpcStatus::InvalidJWT;
  const registration::RegistrationOwner owner = registration::FallBackToActiveUser();
  LOG_DEBUG("Attempting new guild registration with JWT")
      .with("jwt", record::to_debug(*jwt))
      .with("owner", record::to_debug(owner));

  CO_TRY(co_await state_.ensure_keychain_works());
  // Settings that already name the organisation are kept, and neither the lock nor an awaited
  // registration is checked. A switch from another organisation needs the lock to be open; from
  // none it does not.
  if (auto current = state_.settings()->organization; current == jwt->organization) {
    LOG_DEBUG("User preferences not updated. Organization is already").with("org", *current);
  } else {
    CO_TRY(state_.ensure_none_is_awaited());
    if (current) CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
    CO_TRY(outcome_of(co_await state_.manager.reset_settings_from_consumer(jwt->organization)));
  }
  auto setup = co_await build_registration_context(&state_, owner, jwt->organization);
  if (!setup) {
    // The settings may name the organisation by now, although no enrolment will follow, so this
    // takes them back.
    co_await active_.leave_organization();
    co_return std::unexpected(setup.error());
  }
  co_return call({.setup = *std::move(setup),
                  .credentials = {.jwt = *std::move(jwt)},
                  .auth_method = registration::Access()});
}

Served Enrolment::on_connector_registration(
    ConfigRequest<request::VaylConnectorRegistration> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_no_registration());
  CO_TRY(state_.ensure_none_is_awaited());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  CO_TRY(co_await state_.ensure_keychain_works());
  auto token = settings::VaylConnectorToken::try_from(message.request.value);
  if (!token) co_return IpcStatus::InvalidVaylConnectorToken;
  // A connector belongs to no organisation in the settings. The token has been parsed by now, so
  // an invalid one does not cost the user the settings.
  CO_TRY(outcome_of(co_await state_.manager.reset_settings_from_consumer(std::nullopt)));
  auto setup =
      CO_TRY(co_await build_registration_context(&state_, registration::System(), std::nullopt));
  co_return call(
      {.setup = std::move(setup),
       .credentials = {.connector = settings::ConnectorTokenV1{message.request.value, *token}},
       .auth_method = registration::VaylConnectorToken()});
}

// ---- Unattended ----

// An attempt that has failed may succeed in another network.
Task<> Enrolment::on_network_changed(network_info::NetworkInfoChanged) {
  // This does not look at next_attempt_: another network is reason enough to cut short the pause
  // after a failure. The pause for futile enrolments still holds, as enrol_with_service_token()
  // checks it.
  if (state_.is<registration::Missing>()) co_await enrol_with_service_token();
}

Task<> Enrolment::enrol_with_service_token() {
  auto token = service_token();
  if (!token || state_.is_loading() || state_.is_being_removed) co_return;
  if (co_await next_chance() > async::now()) co_return;
  if (auto spawned = co_await spawn_service_token_registration(*std::move(token)); !spawned) {
    LOG_ERROR("Failed to spawn service token registration").with("err", spawned.error());
    // No request went out, so end() will not run for this attempt and the pause has to be set
    // here.
    next_attempt_ = async::after(retries_.next().value());
    // The policy wants a hardware key that this Mac cannot make: whoever looks at it is told.
    if (spawned.error() == IpcStatus::TpmError && state_.is<registration::Missing>())
      state_.send_missing(persistence_mismatch);
  }
}

// Gives the time before which an unattended enrolment would be futile; a time that has passed
// means that nothing stands in the way.
Task<async::Instant> Enrolment::next_chance() {
  auto token = service_token();
  if (!token) co_return async::Instant();
  review_last_enrolment(*token);
  // The policy is read only while a pause is running. If it differs from the one noted at the last
  // attempt, an administrator may have removed the cause, and the pause ends.
  if (futile_until_ > async::now() && co_await read_policy() != futile_policy_) forget_futility();
  co_return futile_until_;
}

void Enrolment::follow_settings() {
  // The pause belongs to one set of credentials. It ends when the settings hold others or none.
  if (futile_ && service_token() != futile_) forget_futility();
}

// futile_pauses_ can stay as it is: with futile_ empty, the next short-lived enrolment takes the
// branch that restarts it.
void Enrolment::forget_futility() {
  futile_.reset();
  futile_until_ = {};
}

Task<std::optional<managed_policy::LocalPolicySettings>> Enrolment::read_policy() const {
  auto policy = co_await settings_manager::read_local_policy(managed_policy::get_mdm_path(),
                                                             state_.settings()->config_name);
  co_return policy ? *std::move(policy) : std::nullopt;
}

// Makes the service token wait if enrolments with it do not last: the service may accept each one
// and then refuse the device, or it may name another organisation than the policy does. The first
// time does not count, since an administrator may have deleted the device.
void Enrolment::review_last_enrolment(const api_session::ServiceTokenCredentials& token) {
  // Taking the time out makes each enrolment count once, however often this is called. If the
  // token has changed since the attempt began, the old result says nothing about the new one.
  const auto began = std::exchange(enrolled_at_, std::nullopt);
  if (!began || token != token_before_) return;
  // Say each registration lasts ten minutes. After the first, futile_ is empty, so it takes the
  // token and no wait follows. After the second it already holds the token, and a wait begins that
  // grows from a minute towards six hours with each further one. A registration that lasts an hour
  // clears the count.
  if (async::now() - *began >= least_life) {
    forget_futility();
  } else if (std::exchange(futile_, token) == token) {
    futile_until_ = async::after(futile_pauses_.next().value());
    LOG_WARN("Enrolling unattended brings no lasting registration; the next attempt has to wait")
        .with("registration", state_.registration.value());
  } else {
    futile_pauses_ = backoff::Delays(between_futile_enrolments);
  }
}

void Enrolment::forget_enrolments() {
  // If the latest attempt is number 3, an answer to it or to an earlier one now leads to the
  // deletion of the new device, while number 4 can be adopted. Clearing enrolled_at_ keeps this
  // deletion from counting as an enrolment that did not last.
  forgotten_ = latest_;
  enrolled_at_.reset();
}

// Covers the state and the settings but not the pauses, which next_attempt_ and next_chance()
// hold.
bool Enrolment::may_enrol_unattended() const {
  return state_.is<registration::Missing>() && !state_.is_frozen && !state_.is_loading() &&
         !state_.is_being_removed && service_token();
}

Task<Outcome<>> Enrolment::spawn_service_token_registration(
    api_session::ServiceTokenCredentials token) {
  CO_TRY(co_await state_.ensure_keychain_works());
  // The settings begin anew, since they may be a consumer's. Nobody has touched the switch, though.
  const auto& manager = state_.manager;
  CO_TRY(outcome_of(co_await manager.update_user_prefs_with(settings_manager::keep_only_switch())));
  CO_TRY(outcome_of(co_await manager.clear_consumer_overrides()));
  auto setup = CO_TRY(co_await build_registration_context(
      &state_, registration::FallBackToActiveUser(), token.organization));
  // Noted before the request, so that next_chance() can later tell whether the policy has changed
  // since this attempt.
  futile_policy_ = co_await read_policy();
  // begin() runs while the handler is being made, so the state is NewInProgress before the request
  // is handed over.
  api_.spawn(ServiceTokenRegistrationRequest{std::move(token), std::move(setup)},
             [this, number = begin()](auto answered) {
               return on_sign_in_token(std::move(answered), number);
             });
  co_return {};
}

Task<IpcResponse> Enrolment::on_sign_in_token(Answered<ServiceTokenRegistrationRequest> answered,
                                              Number number) {
  if (!answered.result) co_return co_await fail(number, answered.result.error());
  // A newer attempt has begun or the state has moved on, so the JWT is dropped and the state stays
  // untouched. A failure needs no such check above, because end() makes it.
  if (!is_current(number)) co_return IpcStatus::RegistrationMismatch;
  LOG_INFO("Got Access JWT from service token, starting new registration.")
      .with("resp", record::to_debug(answered.result->jwt));
  posture_.stop();
  LOG_DEBUG("Chaining NewRegistration from service token flow")
      .with("request_id", answered.request_id);
  const auto& token = answered.request->credentials;
  // call() takes a new number, which makes that of the sign-in outdated. The state stays
  // NewInProgress between the steps, so observers see one attempt. No client waits for this
  // outcome, hence the null receiver.
  call({.setup = answered.request->setup,
        .credentials = {.jwt = answered.result->jwt},
        .auth_method = registration::ServiceToken{token.client_id, token.client_secret}})
      .deliver(nullptr);
  co_return IpcStatus::Success;
}

// ---- The request and its answer ----

StateRequestOutcome Enrolment::call(Request request) {
  return api_.call(std::move(request), [this, number = begin()](auto answered) {
    return on_enrolled(std::move(answered), number);
  });
}

Task<IpcResponse> Enrolment::on_enrolled(Answered<Request> answered, Number number) {
  if (!answered.result) co_return co_await fail(number, answered.result.error());
  // This and the secrets for deletion are read first, because registration_from() consumes the
  // answer.
  const bool is_unattended =
      std::holds_alternative<registration::ServiceToken>(answered.request->auth_method);
  const auto device = secrets_for_deletion(answered);
  auto registration = co_await registration_from(std::move(answered));
  if (!registration) {
    // The service may have created the device although its answer is of no use here. Without this
    // request it would remain there with nobody using it.
    if (device) co_await device_deletions_.request(*device);
    // An unusable answer counts as an enrolment that did not last, so repeated ones run into the
    // longer pauses. It has to be noted before end(), after which the attempt is no longer current
    // and a new one may already have begun.
    if (is_unattended && is_current(number)) enrolled_at_ = async::now();
    co_await end(number, api_mismatch);
    co_return registration.error();
  }
  const auto id = registration->secrets.registration_id;
  // Adopting it would delete the registration that became active in the meantime, or enrol a device
  // that somebody wants to be forgotten.
  const bool is_overtaken = state_.any_registration() != nullptr;
  if (is_overtaken || number <= forgotten_) {
    LOG_WARN("Discarding a new registration, as {}",
             is_overtaken ? "another has come into force meanwhile" : "it was deleted meanwhile")
        .with("registration_id", id);
    co_await device_deletions_.request(registration->secrets);
    co_return is_overtaken ? IpcStatus::RegistrationExists : IpcStatus::RegistrationMismatch;
  }
  auto status = co_await active_.activate_new(*std::move(registration));
  // Noted even if the activation failed, so that such enrolments are reviewed too. The hour for a
  // lasting registration runs from here.
  if (is_unattended) enrolled_at_ = async::now();
  if (status != IpcStatus::Success) {
    co_await end(number, api_mismatch);
    co_return status;
  }
  // Somebody has enrolled by hand, so earlier futile attempts no longer tell anything about the
  // next unattended one.
  if (!is_unattended) forget_futility();
  next_attempt_ = {};
  retries_ = backoff::Delays(between_attempts);
  co_return status;
}

// ---- The state ----

Enrolment::Number Enrolment::begin() {
  auto before = state_.registration.value();
  // The second step of an unattended enrolment begins while the state is already NewInProgress. It
  // therefore keeps the reason and the token from before the first step, which fail() and end()
  // need.
  if (const auto* missing = std::get_if<registration::Missing>(&before)) {
    reason_before_ = missing->reason;
    token_before_ = service_token();
  }
  state_.send_new_in_progress();
  return ++latest_;
}

bool Enrolment::is_current(Number number) const {
  // The number alone is not enough: the latest attempt is also over once something else has
  // changed the state.
  return number == latest_ && state_.is<registration::NewInProgress>();
}

Task<> Enrolment::end(Number number, registration::RegistrationMissingReason reason) {
  // An outdated attempt must not end a newer one or overwrite a state that others have set, so it
  // also leaves the pauses alone.
  if (!is_current(number)) co_return;
  next_attempt_ = async::after(retries_.next().value());
  if (!state_.awaits_stored()) co_await active_.leave_organization();
  // Must come before the new attempt below, since begin() notes the token only when it finds the
  // state Missing.
  state_.send_missing(reason);
  // SettingsSync leaves an enrolment alone, so nobody else follows what has changed meanwhile.
  if (!state_.is_frozen && service_token() != token_before_) co_await enrol_with_service_token();
}

Task<IpcStatus> Enrolment::fail(Number number, api_request::ApiRequestError error) {
  // A cancelled attempt proves nothing about the registration, so the reason from before it is
  // restored. Other errors give their own reason if they have one, or else the general mismatch.
  // The caller gets the status of the error even if the attempt is outdated and the state stays as
  // it is.
  if (is_cancelled(error)) {
    co_await end(number, reason_before_);
  } else if (auto reason = invalidation_in(error)) {
    co_await end(number, Invalidated{*reason});
  } else if (std::holds_alternative<api_request::ActiveUserQueryFailed>(error)) {
    co_await end(number, registration::ActiveUserQueryFailed());
  } else {
    co_await end(number, api_mismatch);
  }
  co_return IpcStatus::of(error);
}

std::optional<api_session::ServiceTokenCredentials> Enrolment::service_token() const {
  // Derived from the current settings at each call, so comparing it with a token kept earlier
  // shows whether the settings have changed.
  return api_session::ServiceTokenCredentials::try_from(*state_.settings());
}

}  // namespace actor_configuration
