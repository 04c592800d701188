/*
 * Joins the app's interface for the system extension to the coordinator and installer that do the
 * work. Construction first connects the installer's states to `states_` and then spawns a task
 * that replaces an outdated extension, if the app runs from its installed place. Later requests
 * await the coordinator and have its errors translated to the host's kinds. The settings pages are
 * opened through the Opener, in a task that nobody waits for.
 */
#include "desktop/extension_channel.h"

#include <unistd.h>

#include "async/spawn.h"
#include "events/log.h"
#include "platform/paths.h"
#include "platform/processes.h"

namespace desktop {

using async::Task;
using host::VpnProvisionError;

namespace {

// Four kinds of error have a counterpart and lose their text, as the kind says enough; the rest
// become `other` and carry the text along.
host::SystemExtension::Result translated(const vpn_lifecycle::Result<>& result) {
  using vpn_lifecycle::VpnError;
  if (result) return {};
  switch (result.error().kind) {
    case VpnError::denied:
      return std::unexpected(VpnProvisionError{VpnProvisionError::denied, {}});
    case VpnError::configurationDisabled:
      return std::unexpected(VpnProvisionError{VpnProvisionError::disabled, {}});
    case VpnError::configurationInvalid:
      return std::unexpected(VpnProvisionError{VpnProvisionError::invalid, {}});
    case VpnError::configurationStaleAfterRetry:
      return std::unexpected(VpnProvisionError{VpnProvisionError::stale, {}});
    default:
      return std::unexpected(VpnProvisionError{VpnProvisionError::other, result.error().to_text()});
  }
}

bool is_installed() {
  const auto program = platform::executable_path(::getpid());
  // Two tests, because the lookup can fail and can also succeed without a path. The slash at the
  // end of the prefix keeps out neighbours such as "/Applications/Quorvane Vayl.app.old/".
  return program && *program &&
         platform::unresolve(**program).starts_with("/Applications/Quorvane Vayl.app/");
}

}  // namespace

ExtensionChannel::ExtensionChannel(host::Opener& opener) : opener_(opener) {
  // Set before the replacement is spawned, so that states it brings about are told as well.
  installer_.on_state_change = [this](const auto& state) { states_.tell(state); };
  replacing_ = async::spawn_local("launch replacement", replace_if_outdated());
}

// A build that runs from elsewhere is being tried out, and leaves the installed extension alone.
Task<> ExtensionChannel::replace_if_outdated() {
  if (!is_installed()) {
    LOG_INFO("not installed in /Applications; skipping launch replacement");
    co_return;
  }
  using Replacement = vpn_lifecycle::VpnOperationCoordinator::Replacement;
  const auto outcome = co_await coordinator_.replace_system_extension_if_needed();
  if (!outcome) {
    // A failure ends in the log: nobody awaits this task, and the app goes on with the extension
    // it has.
    LOG_ERROR("launch replacement failed: {}", outcome.error().to_text());
  } else {
    LOG_INFO("launch replacement outcome: {}",
             *outcome == Replacement::replaced ? "replaced" : "notNeeded");
  }
}

Task<host::SysexInstallState> ExtensionChannel::get_status() {
  return installer_.refresh_status(vpn_lifecycle::SysexInstaller::Purpose::gui);
}

Task<host::SystemExtension::Result> ExtensionChannel::install() {
  co_return translated(co_await coordinator_.install_system_extension());
}

Task<host::SystemExtension::Result> ExtensionChannel::replace() {
  const auto outcome = co_await coordinator_.replace_system_extension();
  // The outcome has a value of another type than translated() takes, so the error alone is wrapped
  // anew.
  if (!outcome) co_return translated(std::unexpected(outcome.error()));
  // Whether something was replaced is not passed on; both outcomes count as success.
  co_return Result();
}

Task<host::SystemExtension::Result> ExtensionChannel::approve_vpn_config() {
  co_return translated(co_await coordinator_.approve_vpn_configuration());
}

void ExtensionChannel::open_settings(std::string address) {
  // The address is moved into the task, since the caller's string is gone before the page opens.
  // The handle is kept in a member, as this method returns at once.
  opening_ = async::spawn_local("the system's settings", opener_.open(std::move(address)));
}

void ExtensionChannel::open_system_settings_for_approval() {
  open_settings(
      "x-apple.systempreferences:com.apple.ExtensionsPreferences?extensionPointIdentifier="
      "com.apple.system_extension.network_extension.extension-point");
}

bool ExtensionChannel::open_system_settings_for_vpn() {
  open_settings("x-apple.systempreferences:com.apple.preference.network?VPN");
  // Says that opening was begun; whether a program took the address is known later, and to the
  // task alone.
  return true;
}

}  // namespace desktop
