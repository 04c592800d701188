#include "actor_reauth/reauth_actor.h"

#include "browser_sign_in/team.h"
#include "bus/send.h"
#include "events/log.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/broadcast.h"
#include "vayl_ipc/unregistered.h"

namespace actor_reauth {

using async::Task;
using registration::RegistrationState;
using vayl_ipc::IpcStatus;
using vayl_ipc::Outcome;
namespace request = vayl_ipc::request;

namespace {

constexpr backoff::Exponential between_token_attempts{
    .min_delay = std::chrono::seconds(30), .max_delay = std::chrono::hours(1), .jitter = true};

std::optional<vayl_ipc::SsoProvider> provider_config(const registration::Registration& registration,
                                                     const settings::GlobalConfiguration& config) {
  const auto& entra = registration.config.entra_properties;
  if (!std::holds_alternative<registration::VaylAccount::Team>(registration.config.account) ||
      !config.enable_device_credential_authentication || !entra)
    return std::nullopt;
  return vayl_ipc::Entra{entra->client_id.value, entra->tenant_id.value, entra->scopes};
}

template <class R>
Task<vayl_ipc::IpcResponse> answer_of(Task<Outcome<typename R::Answer>> outcome) {
  co_return vayl_ipc::response_to<R>(co_await std::move(outcome));
}

SsoIdentity identity_of(const RegistrationState& state,
                        const settings::GlobalConfiguration& config) {
  const auto registration = state.get_registration();
  if (!registration) return {};
  return {registration->secrets.registration_id, provider_config(*registration, config)};
}

}  // namespace

ReauthActor::ReauthActor(const async::WatchReceiver<RegistrationState>& registration,
                         const settings::ConfigurationReceiver& configuration)
    : Actor(bus::ActorName::Reauth),
      registration_(registration.value()),
      config_(configuration.value()),
      state_(identity_of(registration_, *config_)),
      token_pauses_(between_token_attempts) {
  inbox.handle([this](const registration::RegistrationChanged& update) {
    registration_ = update.state;
    on_config_changed();
  });
  inbox.handle([this](const settings_manager::SettingsChanged& update) {
    config_ = update.configuration;
    on_config_changed();
  });
  inbox.handle(this, &ReauthActor::on_authenticate);
  inbox.handle([this](StartSsoToken) { return answer_of<request::DebugRequestSsoToken>(start()); });
  inbox.handle([this](ReportSsoToken message) {
    return answer_of<request::ReportSsoToken>(on_report(std::move(message.request.value)));
  });
}

Task<> ReauthActor::run() {
  while (inbox.is_open()) {
    co_await async::select(
        inbox.next(), api_.next(),
        async::on(async::sleep_until(state_.expires_at()), [this] { return handle_timeout(); }),
        async::on(async::sleep_until(next_token_attempt_),
                  [this] { reauthenticate_by_service_token(); }));
  }
}

// Clients are not told: what they report for the old request is refused.
void ReauthActor::on_config_changed() {
  if (auto ended = state_.change_identity(identity_of(registration_, *config_))) {
    LOG_DEBUG("Cancelling active SSO reauth due to registration or provider change")
        .with("id", *ended);
  }
}

Task<> ReauthActor::on_authenticate(notifications::ReauthGFNotification update) {
  const notifications::Authenticate& asked = update.notification;
  if (!config_->organization) {
    LOG_WARN("Ignoring 'authenticate' notification received while not managed");
    co_return;
  }
  if (!asked.team || !(*config_->organization == std::string_view(*asked.team))) {
    LOG_WARN("Ignoring 'authenticate' notification received for different team")
        .with("team", asked.team)
        .with("current_team", *config_->organization);
    co_return;
  }
  LOG_INFO("Received authenticate notification").with("rule", asked.rule);
  if (config_->auth_client_id && config_->auth_client_secret) {
    token_pauses_ = backoff::Delays(between_token_attempts);
    reauthenticate_by_service_token();
    co_return;
  }
  if (!state_.active_request() && !state_.identity().provider) {
    co_await notify_guild_reauth();
    co_return;
  }
  if (!asked.allow_silent_reauth) {
    if (auto id = state_.active_request()) {
      LOG_INFO("Cancelling active SSO request, notification disallows silent reauth")
          .with("id", *id);
      state_.abort();
    }
    LOG_INFO("Notification disallows silent reauth, sending guild reauth");
    co_await notify_guild_reauth();
    co_return;
  }
  auto started = co_await start();
  if (started) co_return;
  if (started.error() == IpcStatus::SsoTokenAlreadyInProgress) {
    LOG_DEBUG("SSO reauth already in progress").with("state", state_.to_debug());
    co_return;
  }
  LOG_INFO("Cannot start silent reauth, sending guild reauth").with("response", started.error());
  co_await notify_guild_reauth();
}

// Signs the device in by itself. The user is not asked, even if this fails.
void ReauthActor::reauthenticate_by_service_token() {
  next_token_attempt_ = async::never;
  // The policy may have taken the token away since the last attempt.
  if (!config_->organization || !config_->auth_client_id || !config_->auth_client_secret) return;
  const auto access = api_session::AccessUri::from_settings(config_->organization->name, *config_);
  api_.spawn(api_endpoints::ExecuteAccessReauthRequest{{*config_->auth_client_id,
                                                        *config_->auth_client_secret, access},
                                                       config_->compliance_environment},
             [this](const auto& response) {
               if (response.result) {
                 LOG_INFO("Service token reauth succeeded");
                 next_token_attempt_ = async::never;
                 withdraw_guild_reauth();
               } else {
                 LOG_WARN("Service token reauth failed").with("error", response.result.error());
                 next_token_attempt_ = async::after(token_pauses_.next().value());
               }
             });
}

Task<> ReauthActor::notify_guild_reauth(std::optional<uuid::Uuid> id) {
  const bool sent =
      co_await bus::send(vayl_ipc::BroadcastTransientUpdate{vayl_ipc::update::GuildReauth{}});
  if (!sent) LOG_WARN("Failed to broadcast Guild reauth notification").with("id", id);
  has_asked_user_ = true;
}

// The device has signed in by itself after all.
void ReauthActor::withdraw_guild_reauth() {
  if (!std::exchange(has_asked_user_, false) || !config_->organization) return;
  const std::string host =
      browser_sign_in::access_host(config_->organization->name, config_->compliance_environment);
  if (bus::try_send(vayl_ipc::BroadcastTransientUpdate{
          vayl_ipc::update::GuildReauthComplete{host}}) != async::TrySend::sent)
    LOG_WARN("Failed to withdraw the Guild reauth notification");
}

// ---- Without the user ----

Task<Outcome<uuid::Uuid>> ReauthActor::start() {
  if (state_.has_expired()) co_await handle_timeout();
  auto id = state_.register_start();
  if (!id && id.error() == IpcStatus::MissingRegistration)
    co_return std::unexpected(vayl_ipc::why_unregistered(registration_));
  if (!id) co_return id;
  const async::TrySend sent = bus::try_send(vayl_ipc::BroadcastTransientUpdate{
      vayl_ipc::update::RequestSsoToken{*state_.identity().provider, id->to_text()}});
  if (sent != async::TrySend::sent) {
    state_.abort();
    LOG_WARN("Failed to broadcast SSO request").with("id", *id).with("error", "the bus is full");
    co_return std::unexpected(IpcStatus::CriticalError);
  }
  LOG_INFO("Started SSO token request").with("id", *id);
  co_return id;
}

Task<> ReauthActor::handle_timeout() {
  const auto id = state_.active_request();
  state_.abort();
  LOG_INFO("SSO token request timed out, sending guild reauth").with("id", id);
  co_await notify_guild_reauth(id);
}

Task<Outcome<>> ReauthActor::on_report(vayl_ipc::SsoTokenReport report) {
  if (auto completed = state_.complete(report.id); !completed) {
    LOG_DEBUG("Got SSO token completion for invalid state; ignoring")
        .with("id", report.id)
        .with("error", to_text(completed.error()))
        .with("state", state_.to_debug());
    if (completed.error() == SsoCompletionError::Expired) co_await handle_timeout();
    co_return std::unexpected(IpcStatus::NotFound);
  }
  if (auto* failure = std::get_if<vayl_ipc::SsoTokenFailure>(&report.result)) {
    LOG_INFO("SSO token acquisition failed").with("id", report.id).with("error", failure->error);
    co_await notify_guild_reauth(report.id);
  } else {
    co_await submit_tokens(report.id, std::get<vayl_ipc::SsoTokens>(std::move(report.result)));
  }
  co_return {};
}

Task<> ReauthActor::submit_tokens(uuid::Uuid id, vayl_ipc::SsoTokens tokens) {
  using api_session::GuildSessionContext;
  if (!registration_.get_registration()) {
    LOG_WARN("Cannot submit SSO tokens without a registration, sending guild reauth")
        .with("id", id);
    co_return co_await notify_guild_reauth(id);
  }
  auto session =
      GuildSessionContext::try_from(api_session::MaybeSessionContext::from(registration_));
  if (!session) {
    LOG_WARN("Cannot submit SSO tokens for this registration, sending guild reauth")
        .with("id", id)
        .with("error", session.error());
    co_return co_await notify_guild_reauth(id);
  }
  state_.begin_submission(id);
  api_.spawn(api_endpoints::SubmitIdpTokenRequest{*std::move(session), std::move(tokens.id_token),
                                                  std::move(tokens.access_token), id},
             [this](auto response) { return on_submitted(std::move(response)); });
  LOG_INFO("Submitting SSO tokens").with("id", id);
}

Task<> ReauthActor::on_submitted(
    api_client::ApiClientResponse<api_endpoints::SubmitIdpTokenRequest> response) {
  const uuid::Uuid id = response.request->sso_request_id;
  if (auto ended = state_.end_submission(id); !ended) {
    LOG_INFO("Got SSO token submission result for invalid state; ignoring")
        .with("id", id)
        .with("error", to_text(ended.error()))
        .with("result", response.result ? "Ok" : response.result.error().to_text())
        .with("state", state_.to_debug());
    co_return;
  }
  if (!response.result) {
    LOG_INFO("SSO token submission failed, sending guild reauth")
        .with("id", id)
        .with("error", response.result.error());
    co_return co_await notify_guild_reauth(id);
  }
  LOG_INFO("SSO tokens accepted, fetching registration").with("id", id);
  withdraw_guild_reauth();
  if (bus::try_send(registration::ForceFetchRegistrationImmediate{}) != async::TrySend::sent)
    LOG_WARN("Failed to request a registration fetch")
        .with("id", id)
        .with("error", "the bus is full");
}

}  // namespace actor_reauth
