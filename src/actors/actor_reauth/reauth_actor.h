#pragma once

#include "actor_reauth/reauth_state.h"
#include "api_client/api_client.h"
#include "api_endpoints/credentials.h"
#include "async/watch.h"
#include "backoff/backoff.h"
#include "bus/actor.h"
#include "notifications/messages.h"
#include "registration/messages.h"
#include "settings_manager/messages.h"
#include "vayl_ipc/messages.h"

namespace actor_reauth {

using StartSsoToken =
    vayl_ipc::Forwarded<vayl_ipc::request::DebugRequestSsoToken, bus::ActorRequest::StartSsoToken>;
using ReportSsoToken =
    vayl_ipc::Forwarded<vayl_ipc::request::ReportSsoToken, bus::ActorRequest::ReportSsoToken>;

// Renews the user's sign-in when the service says that it has expired: with the organisation's
// service token, again and again with pauses that grow until it succeeds; else without asking the
// user, by tokens that the GUI gets from the identity provider; else by having the GUI ask the
// user.
class ReauthActor : public bus::Actor {
 public:
  ReauthActor(const async::WatchReceiver<registration::RegistrationState>& registration,
              const settings::ConfigurationReceiver& configuration);

 private:
  async::Task<> run() override;
  void on_config_changed();

  async::Task<> on_authenticate(notifications::ReauthGFNotification update);
  void reauthenticate_by_service_token();
  async::Task<> notify_guild_reauth(std::optional<uuid::Uuid> id = std::nullopt);
  void withdraw_guild_reauth();

  // ---- Without the user ----
  async::Task<vayl_ipc::Outcome<uuid::Uuid>> start();
  async::Task<> handle_timeout();
  async::Task<vayl_ipc::Outcome<>> on_report(vayl_ipc::SsoTokenReport report);
  async::Task<> submit_tokens(uuid::Uuid id, vayl_ipc::SsoTokens tokens);
  async::Task<> on_submitted(
      api_client::ApiClientResponse<api_endpoints::SubmitIdpTokenRequest> response);

  registration::RegistrationState registration_;
  settings::SharedConfiguration config_;
  ReauthState state_;
  bool has_asked_user_ = false;                       // since the last sign-in
  async::Instant next_token_attempt_ = async::never;  // unless the service token has failed
  backoff::Delays token_pauses_;
  api_client::ApiClient api_;
};

}  // namespace actor_reauth
