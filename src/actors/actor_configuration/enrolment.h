#pragma once

#include "actor_configuration/active_registration.h"
#include "api_endpoints/new_registration.h"
#include "backoff/backoff.h"
#include "managed_policy/local_policy_settings.h"
#include "network_info/messages.h"

namespace actor_configuration {

// Makes a new registration: of a consumer, with a sign-in token, as a connector, or unattended with
// the managed policy's service token, which is first exchanged for a sign-in token.
//
//   from            on                                     to
//   Missing         the request is ready                   NewInProgress
//   NewInProgress   the answer is checked and stored       Registered
//                   a failure, or an answer of no use      Missing, with that as its reason
//                   the request is cancelled               Missing, with the reason of before
//
// When it ends as Missing and the settings have got another service token meanwhile, that is tried.
// The failure of an enrolment that a deletion, a switch or a newer one has overtaken changes
// nothing. Its success counts, unless a registration is in force by then, or somebody has asked for
// a deletion.
//
// With a service token, the unattended enrolment is repeated until there is a registration. There
// are two kinds of pauses, and both grow:
//
//   After an enrolment that has failed, the next waits until `next_attempt_`. Another network ends
//   this pause.
//
//   A device whose registration was deleted enrols again at once. After two registrations in a row
//   that did not last an hour, the next enrolment waits until `futile_until_`, because each adds a
//   device at the service. This pause ends when the managed policy changes, and when somebody signs
//   in or asks for an enrolment.
class Enrolment {
 public:
  Enrolment(State& state, ApiRequests& api, ActiveRegistration& active,
            DeviceDeletions& device_deletions, Posture& posture, bus::Inbox& inbox);

  // Enrols with the service token of the settings, if they have one and it need not wait. Does
  // nothing while a stored registration is loading, or this software is being removed.
  Task<> enrol_with_service_token();
  // When the service token of the settings may be used; in the past: at once. A registration that
  // it is to replace stays until then.
  Task<async::Instant> next_chance();
  // To be called when the settings have changed.
  void follow_settings();
  // To be called when a user has the registration deleted. A registration that a running enrolment
  // still brings is deleted too.
  void forget_enrolments();

  // The event that the run loop waits for: an unattended enrolment that is due.
  auto next() {
    auto due = may_enrol_unattended() ? std::max(next_attempt_, futile_until_) : async::never;
    return async::on(async::Sleep(due), [this] { return enrol_with_service_token(); });
  }

 private:
  using Request = api_endpoints::NewRegistrationRequest;
  using Number = std::uint64_t;  // of an enrolment

  Served on_new_registration(ConfigRequest<request::NewRegistration> message);
  Served on_guild_registration(ConfigRequest<request::GuildRegistration> message);
  Served on_connector_registration(ConfigRequest<request::VaylConnectorRegistration> message);
  Task<> on_network_changed(network_info::NetworkInfoChanged);
  Task<Outcome<>> spawn_service_token_registration(api_session::ServiceTokenCredentials token);
  Task<IpcResponse> on_sign_in_token(
      Answered<api_endpoints::ServiceTokenRegistrationRequest> answered, Number number);

  StateRequestOutcome call(Request request);
  Task<IpcResponse> on_enrolled(Answered<Request> answered, Number number);

  Number begin();
  bool is_current(Number number) const;
  Task<> end(Number number, registration::RegistrationMissingReason reason);
  Task<IpcStatus> fail(Number number, api_request::ApiRequestError error);
  std::optional<api_session::ServiceTokenCredentials> service_token() const;  // of the settings
  bool may_enrol_unattended() const;
  void review_last_enrolment(const api_session::ServiceTokenCredentials& token);
  Task<std::optional<managed_policy::LocalPolicySettings>> read_policy() const;
  void forget_futility();

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  DeviceDeletions& device_deletions_;
  Posture& posture_;
  Number latest_ = 0;
  Number forgotten_ = 0;  // the latest whose success does not count
  registration::RegistrationMissingReason reason_before_;
  std::optional<api_session::ServiceTokenCredentials> token_before_;

  async::Instant next_attempt_{};  // at an unattended enrolment; in the past: at once
  backoff::Delays retries_;
  // When the service answered the latest unattended enrolment. Empty again once
  // review_last_enrolment() has judged how long that registration lasted.
  std::optional<async::Instant> enrolled_at_;
  // The service token whose last registration was gone within an hour. The token is not used again
  // before `futile_until_`, unless the managed policy is no longer `futile_policy_`.
  std::optional<api_session::ServiceTokenCredentials> futile_;
  async::Instant futile_until_{};
  std::optional<managed_policy::LocalPolicySettings> futile_policy_;
  backoff::Delays futile_pauses_;
};

}  // namespace actor_configuration
