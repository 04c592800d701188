#pragma once

#include <functional>

#include "async/notify.h"
#include "async/oneshot.h"
#include "async/spawn.h"
#include "vpn_lifecycle/error.h"
#include "vpn_lifecycle/install_state.h"
#include "vpn_lifecycle/system.h"

namespace vpn_lifecycle {

// Installs the packet-tunnel extension and knows its state. At most one activation and one question
// to the system are under way. For the tasks of the main thread.
//
//   in                                          on                     it becomes
//   failed, notInstalled, blocked               install(), replace()   installing
//   installed, needsReplacement                 replace()              installing
//   installing                                  the system asks        awaitingUserApproval
//   installing, awaitingUserApproval            the activation ends    what that says
//   any, without an activation                  a status is answered   what that says
class SysexInstaller {
 public:
  explicit SysexInstaller(SystemExtensionRequests* system) : system_(system) {}

  void install();
  // Puts the app's copy in place of the installed one. A user who declines is no failure.
  async::Task<Result<>> replace();
  // The same for a process in which nobody waits for the user: completes as soon as the system has
  // decided, or asks the user. The approval then takes effect without this process.
  async::Task<SysexInstallState> replace_unattended();

  enum class Purpose { gui, lifecycle };  // the latter waits five seconds at most
  async::Task<SysexInstallState> refresh_status(Purpose purpose);

  const SysexInstallState& state() const { return state_; }
  std::function<void(const SysexInstallState&)> on_state_change;  // also for a change to the same

 private:
  void begin_activation(std::optional<async::OneshotSender<Result<>>> caller);
  async::Task<> activate(std::optional<async::OneshotSender<Result<>>> caller);
  Result<> on_activation_ended(network_extension::Result<network_extension::RequestResult> result);
  async::Task<> query();
  void transition(SysexInstallState state);

  SystemExtensionRequests* system_;
  SysexInstallState state_;
  bool is_activating_ = false;
  async::Notify asks_user_;
  std::vector<async::OneshotSender<SysexInstallState>> waiters_;  // for the answer to `query_`
  async::TaskHandle<> query_, activation_;
  async::TaskHandle<SysexInstallState> refresh_;
};

}  // namespace vpn_lifecycle
