#include "sysex/sysex_logic.h"

#include "events/log.h"
#include "record/describe.h"

namespace sysex {

using async::Task;
using host::SysexInstallState;
using host::VpnProvisionError;
using enum SysexState;

DESCRIBE_ENUMERATION(SysexState) {
  enumeration.value<unknown>("unknown");
  enumeration.value<not_installed>("notInstalled");
  enumeration.value<installing>("installing");
  enumeration.value<needs_replacement>("needsReplacement");
  enumeration.value<awaiting_user_approval>("awaitingUserApproval");
  enumeration.value<will_complete_after_reboot>("willCompleteAfterReboot");
  enumeration.value<installed>("installed");
  enumeration.value<disabled>("disabled");
  enumeration.value<install_failed>("installFailed");
  enumeration.value<blocked_by_system_policy>("blockedBySystemPolicy");
  enumeration.value<awaiting_vpn_approval>("awaitingVpnApproval");
  enumeration.value<vpn_denied>("vpnDenied");
  enumeration.value<vpn_config_disabled>("vpnConfigDisabled");
  enumeration.value<vpn_setup_failed>("vpnSetupFailed");
}

namespace {

SysexState state_of(SysexInstallState::Kind kind) {
  switch (kind) {
    case SysexInstallState::installed:
      return installed;
    case SysexInstallState::failed:
      return install_failed;
    case SysexInstallState::notInstalled:
      return not_installed;
    case SysexInstallState::installing:
      return installing;
    case SysexInstallState::needsReplacement:
      return needs_replacement;
    case SysexInstallState::awaitingUserApproval:
      return awaiting_user_approval;
    case SysexInstallState::willCompleteAfterReboot:
      return will_complete_after_reboot;
    case SysexInstallState::disabled:
      return disabled;
    case SysexInstallState::blockedBySystemPolicy:
      break;
  }
  return blocked_by_system_policy;
}

bool is_running(const async::TaskHandle<>& task) { return task && !task.ended(); }

constexpr int most_searches = 12;
constexpr auto between_searches = std::chrono::seconds(10);

}  // namespace

SysexLogic::SysexLogic(const ipc_manager::IpcManager& manager,
                       repositories::Repositories& repositories, host::SystemExtension& channel)
    : manager_(manager),
      channel_(channel),
      statuses_(
          manager.statuses().follow([this](const auto& status) { on_daemon_status(status); })),
      extension_states_(channel.states().follow([this](const SysexInstallState& state) {
        if (is_pending(Setup::SystemExtensionApproval)) on_extension_state(state);
      })) {
  settings_ = repositories.settings.latest().follow([this](const auto& settings) {
    if (settings) on_settings(settings->app_settings);
  });
  repositories.settings.keep_fresh();
}

// ---- What the daemon needs ----

void SysexLogic::on_daemon_status(const daemon_status::DaemonStatus& status) {
  if (std::holds_alternative<daemon_status::Connecting>(status)) return;
  if (const auto* unable = std::get_if<daemon_status::Unable>(&status))
    if (const auto* needs = std::get_if<daemon_status::PacketTunnelSetupRequired>(&unable->reason))
      return on_setup_required(needs->setup);
  if (!std::holds_alternative<daemon_status::Connected>(status)) return reset_to_unknown();

  // The device may be connected although the extension cannot start, because the daemon then
  // carries the tunnel itself. Only after a request to reconnect does a connection show that
  // nothing is missing any more.
  reconnect_pauses_.reset();
  if (has_requested_reconnect_ || !uses_extension_) return reset_to_unknown();
  if (!pending_) {
    if (!is_running(finding_)) finding_ = async::spawn_local("missing approval", find_request());
  } else if (is_pending(Setup::SystemExtensionApproval) && !is_running(refreshing_) &&
             !is_running(installing_)) {
    refreshing_ = async::spawn_local("state of the extension", refresh_status());
  }
}

void SysexLogic::on_settings(const api_wire::AppSettings& settings) {
  if (settings.uses_network_extension == uses_extension_) return;
  uses_extension_ = settings.uses_network_extension;
  if (!uses_extension_) {
    reset_to_unknown();
  } else {
    on_daemon_status(*manager_.status());
  }
}

// Asks the system whether the extension waits for the user's approval. The daemon may have said so
// before the app was opened, and says nothing while it is connected. After a change of policy, some
// seconds pass until the system has been asked for the extension, hence the repeated searches.
Task<> SysexLogic::find_request() {
  const int generation = generation_;
  for (int searches = 0; searches < most_searches; ++searches) {
    const SysexInstallState now = co_await channel_.get_status();
    if (generation != generation_) co_return;
    if (now.kind == SysexInstallState::awaitingUserApproval) {
      pending_ = Setup::SystemExtensionApproval;
      state_.set(awaiting_user_approval);
    }
    if (now.kind != SysexInstallState::notInstalled) co_return;
    co_await async::sleep(between_searches);
  }
}

void SysexLogic::on_setup_required(Setup setup) {
  if (!is_pending(setup)) {
    pending_ = setup;
    has_opened_vpn_settings_ = false;
    reconnecting_ = {};
  } else if (!has_requested_reconnect_) {
    return;
  }
  has_requested_reconnect_ = false;
  ++generation_;
  switch (setup) {
    case Setup::SystemExtensionApproval:
      refreshing_ = async::spawn_local("state of the extension", refresh_status());
      break;
    case Setup::VpnConfigurationApproval:
      approve_vpn_config();
      break;
    case Setup::BlockedBySystemPolicy:
      state_.set(blocked_by_system_policy);
      break;
  }
}

void SysexLogic::reset_to_unknown() {
  ++generation_;
  finding_ = {};
  if (!pending_) return;
  pending_.reset();
  has_requested_reconnect_ = false;
  has_opened_vpn_settings_ = false;
  reconnecting_ = {};
  state_.set(unknown);
}

// ---- What the user does ----

void SysexLogic::install() {
  if (!is_pending(Setup::SystemExtensionApproval) || is_running(installing_)) return;
  ++generation_;
  installing_ = async::spawn_local("installing the extension", run_install());
}

void SysexLogic::open_system_settings() {
  if (is_pending(Setup::SystemExtensionApproval)) channel_.open_system_settings_for_approval();
}

void SysexLogic::open_vpn_settings() {
  if (!is_pending(Setup::VpnConfigurationApproval)) return;
  if (channel_.open_system_settings_for_vpn() && *state_ == vpn_config_disabled)
    has_opened_vpn_settings_ = true;
}

void SysexLogic::retry_vpn_config() {
  if (!is_pending(Setup::VpnConfigurationApproval)) return;
  ++generation_;
  approve_vpn_config();
}

// The caller has the daemon connect again. If the daemon then still needs the extension, its state
// is read anew.
void SysexLogic::retry() {
  retry_vpn_config();
  if (is_pending(Setup::SystemExtensionApproval)) has_requested_reconnect_ = true;
}

void SysexLogic::on_app_activated() {
  if (std::exchange(has_opened_vpn_settings_, false)) retry_vpn_config();
  // The system reports an approval only to a program whose request for it is still open.
  if (is_pending(Setup::SystemExtensionApproval) && !is_running(refreshing_) &&
      !is_running(installing_))
    refreshing_ = async::spawn_local("state of the extension", refresh_status());
}

// ---- What the system does ----

// The answer to refresh_status() may also come as an event. It must not lead to a second request to
// reconnect, which would interrupt the connection that the daemon is making.
void SysexLogic::on_extension_state(const SysexInstallState& told) {
  state_.set(state_of(told.kind));
  const std::pair now(generation_, told);
  const bool is_repeated = std::exchange(last_told_, now) == now;
  if (told.kind == SysexInstallState::installed && !is_repeated) request_reconnect();
}

Task<> SysexLogic::refresh_status() {
  const int generation = generation_;
  const SysexInstallState now = co_await channel_.get_status();
  if (generation != generation_) co_return;
  on_extension_state(now);
  if (now.kind != SysexInstallState::needsReplacement) co_return;
  // The installed extension is outdated, which is why the daemon does not use it. The state of the
  // new one comes as an event.
  if (auto done = co_await channel_.replace(); !done) {
    LOG_ERROR("SysexLogic: replacement failed").with("err", done.error());
    if (generation == generation_) state_.set(install_failed);
  }
}

Task<> SysexLogic::run_install() {
  const int generation = generation_;
  if (auto done = co_await channel_.install(); !done) {
    LOG_ERROR("SysexLogic: install failed").with("err", done.error());
    if (generation == generation_) state_.set(install_failed);
    co_return;
  }
  if (generation == generation_) co_await refresh_status();
}

// The system shows one question at a time. The user's answer to it counts for the latest request.
void SysexLogic::approve_vpn_config() {
  state_.set(awaiting_vpn_approval);
  if (!is_running(approving_))
    approving_ = async::spawn_local("approving the VPN configuration", run_approval());
}

Task<> SysexLogic::run_approval() {
  auto approved = co_await channel_.approve_vpn_config();
  if (!approved) LOG_ERROR("SysexChannel.approveVpnConfig failed").with("err", approved.error());
  if (!is_pending(Setup::VpnConfigurationApproval)) co_return;
  if (approved) {
    request_reconnect();
  } else if (approved.error().code == VpnProvisionError::denied) {
    state_.set(vpn_denied);
  } else {
    state_.set(approved.error().code == VpnProvisionError::disabled ? vpn_config_disabled
                                                                    : vpn_setup_failed);
  }
}

void SysexLogic::request_reconnect() {
  async::Duration pause{};
  if (reconnect_pauses_) {
    pause = *reconnect_pauses_->next();
  } else {
    reconnect_pauses_.emplace(backoff::Exponential());
  }
  reconnecting_ = async::spawn_local("reconnect request", reconnect(pause));
}

Task<> SysexLogic::reconnect(async::Duration pause) {
  co_await async::sleep(pause);
  has_requested_reconnect_ = true;
  if (auto done = co_await manager_.calls().reconnect(); !done)
    LOG_ERROR("SysexLogic: reconnect failed").with("err", done.error());
}

}  // namespace sysex
