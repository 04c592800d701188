/*
 * Runs one start or stop of the tunnel and turns what happens into an outcome. Executor takes the
 * VPN operation lock first and keeps it in execute() until the chosen path has ended. A stop
 * disarms and disconnects; a start brings the system extension up to date, then provisions the
 * configuration, then starts the tunnel. Waiting for the lock and for the extension is raced
 * against the cancellation token here, while the provisioner is handed the token itself.
 */
#include "vayl_app/lifecycle.h"

#include "async/select.h"
#include "vpn_lifecycle/installer.h"
#include "vpn_lifecycle/operation_lock.h"
#include "vpn_lifecycle/provisioner.h"

namespace vayl_app {

namespace {

using namespace vpn_lifecycle;
using async::Task;
using packet_tunnel_types::LifecycleOperation;
using Outcome = packet_tunnel_types::PacketTunnelLifecycleOutcome;

constexpr platform::SystemLog log{"com.quorvane.vayl.PacketTunnelLifecycleOperation", "lifecycle"};

class Executor {
 public:
  // A stop passes no route setting, so the stored configuration keeps the one it has.
  Executor(LifecycleOperation operation, SystemExtensionRequests* extensions,
           VpnManagerOperations* preferences, async::CancellationToken cancellation)
      : operation_(operation),
        cancellation_(cancellation),
        installer_(extensions),
        vpn_({is_stop() ? std::nullopt : std::optional(operation.enforce_routes)}, preferences,
             cancellation) {}

  Task<Outcome> execute() {
    auto lock = co_await unless_cancelled(acquire_vpn_operation_lock());
    // There are two layers here: an empty optional means cancelled, and an inner error means that
    // the lock was not to be had. Only the latter is logged.
    if (!lock) co_return Outcome::failed;
    if (!*lock) co_return failed_in("acquire VPN operation lock", lock->error());
    Outcome outcome = co_await (is_stop() ? stop() : start());
    // Cancellation turns even completed into failed. It leaves indeterminate alone, which also
    // says that the state of the system is unknown.
    co_return cancellation_.is_cancelled() && outcome != Outcome::indeterminate ? Outcome::failed
                                                                                : outcome;
  }

 private:
  bool is_stop() const { return operation_.kind == LifecycleOperation::stopAndDisarmOnDemand; }

  // Whichever ends first decides: an empty optional stands for cancellation, otherwise the task's
  // own value is passed on.
  template <class T>
  Task<std::optional<T>> unless_cancelled(Task<T> task) {
    co_return co_await async::select(
        async::on(cancellation_.cancelled(), [] { return std::optional<T>(); }),
        async::on(std::move(task), [](T value) { return std::optional(std::move(value)); }));
  }

  // After a cancellation an ordinary error is to be expected and stays out of the log. An
  // indeterminate one is logged all the same.
  Outcome failed_in(const std::string& stage, const VpnError& error) const {
    bool is_indeterminate = error.kind == VpnError::indeterminate;
    if (is_indeterminate || !cancellation_.is_cancelled())
      log.error(stage + " failed: " + error.to_debug() + "; " + error.to_text());
    return is_indeterminate ? Outcome::indeterminate : Outcome::failed;
  }

  Task<Outcome> stop() {
    auto stopped = co_await vpn_.stop_and_disarm_on_demand();
    if (!stopped) co_return failed_in("stop and disarm tunnel on-demand", stopped.error());
    // Anything but down means that the disarming was saved while the disconnect was not seen to
    // finish, which the caller learns as an outcome of its own.
    co_return *stopped == VpnConfigProvisioner::Stopped::down
        ? Outcome::completed
        : Outcome::disarmPersistedButDisconnectUnconfirmed;
  }

  // Most Macs are updated, and many are set up, while nobody sits at them. The system asks nobody
  // about a replacement, nor about an extension that device management has allowed.
  Task<Outcome> start() {
    using enum SysexInstallState::Kind;
    auto state =
        co_await unless_cancelled(installer_.refresh_status(SysexInstaller::Purpose::lifecycle));
    // The tunnel is prepared while the old extension is still in place, and a failure ends the
    // start before the extension is replaced. With notInstalled there is nothing to prepare for.
    if (state && state->kind == needsReplacement) {
      auto prepared = co_await vpn_.prepare_for_system_extension_replacement(
          [this] { return !cancellation_.is_cancelled(); }, true);
      if (!prepared)
        co_return failed_in("prepare for system extension replacement", prepared.error());
    }
    // Also does a first installation. The result overwrites state, so the switch judges this
    // attempt and not the first look.
    if (state && (state->kind == needsReplacement || state->kind == notInstalled))
      state = co_await unless_cancelled(installer_.replace_unattended());

    // An empty state, which means cancelled, counts as failed. So do installing and
    // needsReplacement, since neither leaves an extension that could carry the tunnel.
    switch (state ? state->kind : failed) {
      case installed:
        co_return co_await provision_and_start();
      case notInstalled:  // somebody has declined it
      case awaitingUserApproval:
      case disabled:
        co_return Outcome::systemExtensionActivationRequired;
      case blockedBySystemPolicy:
        co_return Outcome::blockedBySystemPolicy;
      case willCompleteAfterReboot:
        co_return Outcome::willCompleteAfterReboot;
      case failed:
      case installing:
      case needsReplacement:
        break;
    }
    co_return Outcome::failed;
  }

  Task<Outcome> provision_and_start() {
    bool arms = operation_.kind == LifecycleOperation::startAndArmOnDemand;
    auto provisioned =
        co_await vpn_.provision_configuration(arms ? OnDemandPolicy::arm : OnDemandPolicy::disarm);
    // A denial is taken out before failed_in, so it is not logged as an error and gets its own
    // outcome.
    if (!provisioned && provisioned.error().kind == VpnError::denied)
      co_return Outcome::vpnConfigurationApprovalRequired;
    if (!provisioned) co_return failed_in("provision VPN configuration", provisioned.error());
    auto started = co_await vpn_.start_tunnel();
    co_return started ? Outcome::completed : failed_in("start VPN tunnel", started.error());
  }

  // Must stay declared before vpn_, whose initialiser calls is_stop() and so reads it.
  LifecycleOperation operation_;
  async::CancellationToken cancellation_;
  SysexInstaller installer_;
  VpnConfigProvisioner vpn_;
};

}  // namespace

Task<Outcome> execute_lifecycle_operation(LifecycleOperation operation,
                                          SystemExtensionRequests* extensions,
                                          VpnManagerOperations* preferences,
                                          async::CancellationToken cancellation) {
  // Lives in this coroutine's frame, and so outlasts every suspension of execute(), which works
  // through a pointer to it.
  Executor executor(operation, extensions, preferences, std::move(cancellation));
  co_return co_await executor.execute();
}

}  // namespace vayl_app
