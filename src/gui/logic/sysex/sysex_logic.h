// Has the user approve the packet-tunnel extension and its VPN configuration when the daemon needs
// them.
//
//   the daemon needs         what happens                         then
//   the extension's          its state is shown; the user         the daemon is asked to reconnect
//   approval                 installs it, or allows it in the
//                            system's settings
//   a newer extension        the app's own takes its place        the same
//   the VPN configuration's  the system asks the user             the same
//   approval
//   what a policy forbids    that is shown                        nothing
//
// All is forgotten when the daemon fails for another reason, connects after it was asked to, or is
// to use the extension no more.

#pragma once

#include <optional>
#include <string>

#include "async/spawn.h"
#include "backoff/backoff.h"
#include "host/system_extension.h"
#include "ipc_manager/ipc_manager.h"
#include "record/record.h"
#include "repositories/repositories.h"
#include "state/state.h"

namespace sysex {

enum class SysexState : std::uint8_t {
  unknown,  // nothing is needed
  not_installed,
  installing,
  needs_replacement,
  awaiting_user_approval,
  will_complete_after_reboot,
  installed,
  disabled,
  install_failed,
  blocked_by_system_policy,
  awaiting_vpn_approval,
  vpn_denied,
  vpn_config_disabled,
  vpn_setup_failed,
};
ENUMERATION(SysexState);

class SysexLogic {
 public:
  // The arguments must outlive this object.
  SysexLogic(const ipc_manager::IpcManager& manager, repositories::Repositories& repositories,
             host::SystemExtension& channel);

  const state::State<SysexState>& state() const { return state_; }

  // The user's requests. Each does nothing unless the daemon waits for the matching approval.
  void install();
  void open_system_settings();
  void open_vpn_settings();
  void retry_vpn_config();
  void retry();  // with whatever is missing; the caller has the daemon connect
  // The user has come back to the app, perhaps from the system's settings.
  void on_app_activated();

 private:
  using Setup = daemon_status::PacketTunnelSetup;

  void on_daemon_status(const daemon_status::DaemonStatus& status);
  void on_settings(const api_wire::AppSettings& settings);
  void on_setup_required(Setup setup);
  void on_extension_state(const host::SysexInstallState& state);
  void reset_to_unknown();
  bool is_pending(Setup setup) const { return pending_ == setup; }

  void approve_vpn_config();
  async::Task<> find_request();
  async::Task<> refresh_status();
  async::Task<> run_install();
  async::Task<> run_approval();
  void request_reconnect();
  async::Task<> reconnect(async::Duration pause);

  const ipc_manager::IpcManager& manager_;
  host::SystemExtension& channel_;
  state::State<SysexState> state_;

  bool uses_extension_ = true;            // the daemon, by its settings; until they are known, too
  std::optional<Setup> pending_;          // what the daemon waits for
  int generation_ = 0;                    // answers to earlier requests count no more
  bool has_requested_reconnect_ = false;  // so the same need, told again, is a new one
  bool has_opened_vpn_settings_ = false;
  // The extension's last state, and the generation in which it was told. The same state in a later
  // generation is no repetition: the daemon must be asked to reconnect once more.
  std::pair<int, host::SysexInstallState> last_told_;
  // At first the daemon is asked at once, and then ever more rarely until it connects.
  std::optional<backoff::Delays> reconnect_pauses_;

  state::Following statuses_, settings_, extension_states_;
  async::TaskHandle<> finding_, refreshing_, installing_, approving_, reconnecting_;
};

}  // namespace sysex
