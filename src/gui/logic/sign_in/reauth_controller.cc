/*
 * Leads the device through signing in again and keeps the attempt apart from what is shown: flow_
 * is the attempt, state_ the requirement that the user sees. Daemon updates and the user's wish
 * begin a flow, and the authenticator's callbacks decide its outcome. Changes of registration,
 * daemon status or settings pass through follow_device(), which keeps, hides or ends it. The
 * helpers that read flow_->team need a flow to exist.
 */
#include "sign_in/reauth_controller.h"

#include "events/log.h"
#include "texts/localizations.h"

namespace sign_in {

using async::Task;

namespace {

// The host is taken by value, as the coroutine outlives its caller. A failure is logged and does
// not bring the flow back.
Task<> notify_daemon(const ipc_manager::DaemonCalls* calls, std::string host) {
  auto told = co_await calls->notify_guild_reauth_complete({std::move(host)});
  if (!told)
    LOG_ERROR("Failed to notify the daemon of reauth completion").with("err", told.error());
}

}  // namespace

ReauthController::ReauthController(const ipc_manager::IpcManager& manager,
                                   repositories::Repositories& repositories,
                                   RegistrationLogic& registration, QzAuthenticator& authenticator,
                                   host::Host& host)
    : manager_(manager),
      repositories_(repositories),
      registration_(registration),
      authenticator_(authenticator),
      host_(host),
      updates_(manager.updates().follow([this](const auto& update) { on_update(update); })),
      callbacks_(authenticator.reauth_callbacks().follow(
          [this](const ReauthCallbackResult& result) { on_callback(result); })),
      registrations_(
          registration.state().follow_changes([this](const auto&) { on_registration(); })),
      statuses_(manager.status().follow_changes([this](const auto&) { follow_device(); })),
      settings_(
          repositories.settings.latest().follow_changes([this](const auto&) { follow_device(); })) {
}

void ReauthController::on_update(const vayl_ipc::TransientUpdate& update) {
  if (std::holds_alternative<vayl_ipc::update::GuildReauth>(update)) begin_requirement();
  // Somebody has signed in elsewhere. Without a host it is the end of an attempt that has failed.
  const auto* completion = std::get_if<vayl_ipc::update::GuildReauthComplete>(&update);
  // A proactive flow is not ended by this. flow_ is tested before is_from_team(), which
  // dereferences it.
  if (completion && completion->callback_url_host && flow_ && flow_->is_required &&
      is_from_team(*completion->callback_url_host))
    end();
}

void ReauthController::on_registration() {
  // Goes first, so that a flow of a former team is gone before a waiting requirement begins for
  // the new one.
  follow_device();
  if (registration_.state()->kind != RegistrationState::initial &&
      std::exchange(waits_for_registration_, false))
    begin_requirement();
}

// A daemon that has waited for this app to connect tells it before the app knows its team.
void ReauthController::begin_requirement() {
  const auto kind = registration_.state()->kind;
  // While the registration is still unknown the requirement is put off until on_registration(). If
  // it is known and the device is not registered, the requirement is dropped.
  waits_for_registration_ = kind == RegistrationState::initial;
  if (kind != RegistrationState::registered) return;
  begin_flow(/*is_required=*/true);
  // The flow stays, unseen and without a notification; follow_device() shows it once the mode uses
  // a tunnel.
  if (!has_tunnel()) return;
  show_requirement(true);

  const auto& texts = texts::current();
  host_.notifications.show(
      {texts.sessionExpiredClickSignBack(), texts.quorvaneSessionTimedOutSignContinue(), [this] {
         // The user may have signed in since by another way.
         if (state_->reauth_required) start_reauth();
       }});
}

void ReauthController::start_reauth() {
  if (!flow_) begin_flow(/*is_required=*/false);
  // The first call finds false and opens the page; later ones find true and prefer the open
  // window.
  if (std::exchange(flow_->has_browser, true)) {
    authenticator_.focus_or_start_reauth(flow_->team);
  } else {
    authenticator_.start_reauth(flow_->team);
  }
}

void ReauthController::begin_flow(bool is_required) {
  // Read before flow_ is replaced, so a requirement inherits the browser of a proactive flow. The
  // team is fixed here, and later changes are compared with it.
  const bool has_browser = flow_ && flow_->has_browser;
  flow_ = Flow{current_team(), is_required, has_browser};
  authenticator_.begin_reauth(flow_->team.name);
}

Team ReauthController::current_team() const {
  const RegistrationState& state = *registration_.state();
  return {state.team_name.value_or(""), state.compliance_environment};
}

void ReauthController::on_callback(const ReauthCallbackResult& result) {
  if (!flow_) return;
  // A success reported by another team's host is treated as a failure.
  if (result.kind == ReauthCallbackResult::success && is_from_team(result.detail))
    return on_success(result.detail);
  LOG_ERROR("Signing in again has failed")
      .with("team", flow_->team.name)
      .with("kind", static_cast<int>(result.kind))
      .with("detail", result.detail);
  // A required flow stays for another try. A proactive one is cleared before failed_ tells its
  // followers.
  if (!flow_->is_required) end();
  failed_.tell();
}

bool ReauthController::is_from_team(const std::string& host) const {
  return browser_sign_in::is_access_host(host, flow_->team.name, flow_->team.environment);
}

void ReauthController::on_success(std::string host) {
  notifying_ =
      async::spawn_local("reauth completion", notify_daemon(&manager_.calls(), std::move(host)));
  // Comes before refresh(), so that a change of registration finds no flow to cancel.
  end();
  registration_.refresh();
  completed_.tell();
}

bool ReauthController::has_tunnel() const {
  const auto& settings = *repositories_.settings.latest();
  return !settings || repositories::uses_tunnel(settings->app_settings.operation_mode);
}

bool ReauthController::may_be_registered() const {
  // Besides an unknown registration, one that is missing because the daemon is starting may still
  // turn up. Any other reason counts as gone.
  if (registration_.state()->kind == RegistrationState::initial) return true;
  const auto* unable = std::get_if<daemon_status::Unable>(&*manager_.status());
  const auto* missing =
      unable ? std::get_if<daemon_status::RegistrationMissing>(&unable->reason) : nullptr;
  return missing && std::holds_alternative<registration::DaemonStartup>(missing->reason);
}

void ReauthController::follow_device() {
  if (!flow_) return;
  const auto kind = registration_.state()->kind;
  // With a flow for team "a", being registered with "a" keeps it and being registered with "b"
  // ends it. Not registered keeps it as long as may_be_registered() holds.
  const bool is_same_team =
      (kind != RegistrationState::registered && may_be_registered()) ||
      (kind == RegistrationState::registered && current_team().name == flow_->team.name);
  // Losing the tunnel hides a requirement but ends a proactive flow below.
  if (is_same_team && flow_->is_required) return show_requirement(has_tunnel());
  if (is_same_team && has_tunnel()) return;
  LOG_INFO("Signing in again is cancelled").with("team", flow_->team.name);
  end();
}

void ReauthController::show_requirement(bool is_shown) {
  // follow_device() comes here on many changes; without this test each one in a mode without a
  // tunnel would cancel again.
  if (is_shown == state_->reauth_required) return;
  if (is_shown) {
    // Needed when the requirement returns, because hiding it has made the authenticator ignore its
    // links.
    authenticator_.begin_reauth(flow_->team.name);
    state_.set({true, flow_->team.name});
  } else {
    authenticator_.cancel_reauth();
    // The page has been closed, so the next start must open a new one.
    flow_->has_browser = false;
    state_.set({});
  }
}

void ReauthController::end() {
  // After this is_from_team() must not be called until a new flow begins.
  flow_.reset();
  authenticator_.cancel_reauth();
  state_.set({});
}

}  // namespace sign_in
