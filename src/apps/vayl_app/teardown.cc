/*
 * Carries out the updater's order to take the tunnel down. run_teardown first checks who holds the
 * other end of the socket, then tries for the VPN lock, deactivates the extension if the reason is
 * uninstall, and last removes the app's configurations. The extension goes first: unless that ends
 * in safe_to_proceed, the configurations stay untouched. Errors are sorted by what is known
 * afterwards: a definite refusal is explicit_failure, and doubt is indeterminate.
 */
#include "vayl_app/teardown.h"

#include <utility>

#include "async/time.h"
#include "platform/code_signature.h"
#include "platform/peer.h"
#include "product/signatures.h"
#include "vpn_lifecycle/configuration.h"
#include "vpn_lifecycle/operation_lock.h"
#include "vpn_lifecycle/preferences.h"

namespace vayl_app {

namespace {

using namespace vpn_lifecycle;
using async::Task;
using network_extension::Error;
using network_extension::RequestResult;

constexpr platform::SystemLog teardown_log{"com.quorvane.vayl.UninstallTeardown", "lifecycle"};
constexpr platform::SystemLog cleanup_log{"com.quorvane.vayl.UninstallTeardown", "vpn-cleanup"};
constexpr platform::SystemLog deactivator_log{"com.quorvane.vayl.PacketTunnelDeactivator",
                                              "lifecycle"};
constexpr platform::SystemLog probe_log{"com.quorvane.vayl.PacketTunnelPropertiesProbe",
                                        "lifecycle"};

// Three things must hold: the peer's credentials can be read, it runs as user 0, and its process
// meets the signature requirement. Being root alone is not enough.
bool is_root_updater(int socket) {
  auto requirement = platform::parse_requirement(product::updater_requirement);
  auto peer = platform::peer_credentials(socket);
  return peer && peer->user == 0 && platform::check_process(peer->process, *requirement);
}

// Fails with why that is not known.
Task<std::expected<bool, std::string>> is_registered(SystemExtensionRequests* extensions) {
  // The outer layer is empty when ten seconds have passed without an answer; the inner one holds
  // the error of the request itself.
  auto copies = co_await async::timeout(std::chrono::seconds(10), extensions->properties());
  if (!copies) co_return std::unexpected("timedOut");
  if (!*copies) {
    probe_log.error("properties request failed: " + copies->error().description);
    co_return std::unexpected("requestFailed");
  }
  // A copy that is already being uninstalled counts as gone. If only such copies are left, the
  // answer is false and the log shows an empty list.
  std::erase_if(**copies, [](const auto& copy) { return copy.is_uninstalling; });
  std::string versions;
  for (const auto& copy : **copies)
    versions += (versions.empty() ? "" : ", ") + copy.bundle_short_version;
  probe_log.info("registered versions: [" + versions + "]");
  co_return !(*copies)->empty();
}

// An extension that cannot be found is what the caller wanted, so it is logged as info and counts
// as success.
TeardownResult result_of(const Error& error) {
  bool is_absent = error.is(Error::extension_not_found);
  deactivator_log.write(
      is_absent ? platform::SystemLog::Level::info : platform::SystemLog::Level::error,
      "deactivation failed: " + error.description);
  if (is_absent) return TeardownResult::safe_to_proceed;
  // A rejection is a system extension error above unknown, up to and including
  // authorization_required. request_superseded lies in that range but is taken out: another
  // request has replaced this one, so how things end is not known here.
  bool is_rejection = error.domain == Error::Domain::system_extension &&
                      error.code > Error::unknown && error.code <= Error::authorization_required &&
                      error.code != Error::request_superseded;
  return is_rejection ? TeardownResult::explicit_failure : TeardownResult::indeterminate;
}

Task<TeardownResult> deactivate(SystemExtensionRequests* extensions) {
  auto registered = co_await is_registered(extensions);
  // Not knowing does not stop the deactivation. If the extension turns out to be absent, the
  // request fails with extension_not_found, which result_of turns into safe_to_proceed.
  if (!registered) {
    deactivator_log.error(
        "registration probe could not determine whether deactivation is needed; submitting the "
        "request: " +
        registered.error());
  } else if (!*registered) {
    deactivator_log.info("system extension is already absent; skipping deactivation request");
    co_return TeardownResult::safe_to_proceed;
  }

  auto result = co_await extensions->deactivate();
  if (!result) co_return result_of(result.error());
  // Only completed lets the updater go on. A deactivation that waits for a reboot is reported as
  // indeterminate, because the extension is still there until then.
  if (*result == RequestResult::completed) {
    deactivator_log.info("system extension deactivation accepted (result=0)");
    co_return TeardownResult::safe_to_proceed;
  }
  deactivator_log.error(*result == RequestResult::will_complete_after_reboot
                            ? "system extension deactivation requires reboot"
                            : "unknown deactivation result: " +
                                  std::to_string(std::to_underlying(*result)));
  co_return TeardownResult::indeterminate;
}

// Removes the configurations that the app has made, also one that cannot be disarmed or stopped.
// One that device management has taken over may stay behind when it has no extension any more.
Task<TeardownResult> remove_configurations(VpnManagerOperations* system, bool has_extension) {
  // Without the list nothing can be said about what is left, so this failure ends the run before
  // anything is changed.
  auto all = co_await system->load_all();
  if (!all) {
    cleanup_log.error("Failed to load VPN configurations: " + all.error().description);
    co_return TeardownResult::indeterminate;
  }
  Preferences preferences(system, {});
  auto result = TeardownResult::safe_to_proceed;
  for (VpnConfiguration& configuration : *all) {
    // Both must hold: a configuration made for the app by somebody else stays, although it is the
    // app's by its provider.
    if (!is_own(configuration) || !configuration.app_installed) continue;
    // Disarming is saved before the stop, since an armed configuration could bring the tunnel
    // straight back. Failing to save or to stop is only logged; the removal alone decides the
    // result.
    set_on_demand(configuration, OnDemandPolicy::disarm);
    if (auto saved = co_await system->save(configuration); !saved)
      cleanup_log.error("Failed to disable on-demand VPN: " + saved.error().description);
    if (auto stopped = co_await preferences.stop_and_wait(configuration.id); !stopped)
      cleanup_log.error("Failed to stop VPN: " + stopped.error().to_text());
    if (auto removed = co_await system->remove(configuration.id); !removed) {
      cleanup_log.error("Failed to remove VPN: " + removed.error().description);
      const bool is_refusal = removed.error().is(Error::configuration_read_write_failed);
      // A refused removal is excused only when the extension is gone. The same managed
      // configuration thus gives indeterminate for a downgrade and safe_to_proceed for an
      // uninstall. Once set, indeterminate stays, while the loop goes on with the other
      // configurations.
      if (has_extension || !is_refusal) result = TeardownResult::indeterminate;
    }
  }
  co_return result;
}

}  // namespace

Task<TeardownResult> run_teardown(TeardownReason reason, int caller,
                                  SystemExtensionRequests* extensions,
                                  VpnManagerOperations* preferences) {
  // Must come first: everything below changes the system or waits for the lock.
  if (!is_root_updater(caller)) {
    teardown_log.error("refusing teardown not launched by the root updater");
    co_return TeardownResult::explicit_failure;
  }
  // The lock's file is the user's, who may hold it for as long as he likes. What root has ordered
  // does not wait for that.
  auto lock = co_await acquire_vpn_operation_lock();
  if (!lock) {
    teardown_log.error("going on without the VPN operation lock: " + lock.error().to_text());
  }
  if (reason == TeardownReason::uninstall) {
    TeardownResult deactivated = co_await deactivate(extensions);
    if (deactivated != TeardownResult::safe_to_proceed) co_return deactivated;
  }
  // After a downgrade the extension is still installed; after an uninstall the lines above have
  // made sure that it is not.
  co_return co_await remove_configurations(preferences, reason == TeardownReason::downgrade);
}

}  // namespace vayl_app
