/*
 * Picks the words for a failed change of the settings from the kind of change and, where it
 * matters, from the cause. A daemon that is silent or absent is dealt with first and sounds the
 * same for every change. Only the virtual network and the override code look further into the
 * status that the daemon has sent; the other changes have one fixed text or none.
 */
#include "settings_keeper/settings_error.h"

#include "async/time.h"

namespace settings_keeper {

using texts::QuorvaneLocalizations;
using texts::Text;
using vayl_ipc::IpcStatus;

namespace {

// Whoever comes back at the minute that is shown must not be too early.
timing::WallTime end_of_minute(std::uint64_t seconds_from_now) {
  // The cap is applied before the sum, so that a huge number of seconds cannot overflow the time.
  // The result is rounded up: 90 seconds from 12:00:10 is 12:01:40, shown as 12:02.
  constexpr std::uint64_t longest = 3'153'600'000;  // a hundred years
  return std::chrono::ceil<std::chrono::minutes>(
      async::wall_now() + std::chrono::seconds(std::min(seconds_from_now, longest)));
}

Text override_message(const IpcStatus* status, const QuorvaneLocalizations& t) {
  const auto* failure = status ? status->detail<vayl_ipc::AdminOverrideFailure>() : nullptr;
  // No status, or one without details about the code, says nothing about the code itself, so the
  // connection is named as the reason.
  if (!failure) return t.overrideClientConnectionFailed();
  const auto* limited = std::get_if<vayl_ipc::TooManyAttempts>(&failure->error);
  return limited ? t.tooManyIncorrectAttempts(end_of_minute(limited->duration_secs))
                 : t.invalidOverrideCode();
}

}  // namespace

Text SettingsError::message(const QuorvaneLocalizations& t) const {
  if (cause && (std::holds_alternative<vayl_ipc::Timeout>(*cause) ||
                std::holds_alternative<vayl_ipc::DaemonUnavailable>(*cause)))
    return t.serviceError_notResponding_message();
  // Stays null without a cause or when the cause carries no status; the cases below must cope with
  // both.
  const IpcStatus* status = cause ? cause->status() : nullptr;
  switch (change) {
    case operation_mode:
      return t.unableUpdateOperationMode();
    case virtual_network:
      return status && *status == IpcStatus::VirtualNetworkNotAllowed
                 ? t.virtualNetworkNoLongerAvailableDevice()
                 : t.unableUpdateVirtualNetwork();
    case configuration:
      return t.unableUpdateConfiguration();
    case deactivate_lan_access:
      return t.unableDeactivateLocalNetworkAccess();
    case temporarily_disconnect:
      return override_message(status, t);
    case disable_for_ethernet:
      return t.unableSetDisableAllWiredNetworks();
    case disable_for_wifi:
      return t.unableSetDisableAllWiFi();
    case families_mode:
      return t.unableUpdateMirrowanFamilies();
    case proxy_port:
      return t.unableUpdateProxySettings();
    // These two alone end in the empty text. Giving the access up has its own words above.
    case lan_access_not_allowed:
    case activate_lan_access:
      break;
  }
  return {};
}

}  // namespace settings_keeper
