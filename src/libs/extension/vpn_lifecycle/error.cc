/*
 * Carries failures of the system's networking calls into the app's own error type, gives them
 * their meaning for provisioning, and words them for users and logs.
 */
#include "vpn_lifecycle/error.h"

#include "text/enum_table.h"
#include "text/quote.h"

namespace vpn_lifecycle {

using network_extension::Error;

VpnError VpnError::of(Error error) {
  // A code from another domain is dropped, as its number could coincide with a VPN code and be
  // misread by as_provision_error().
  return {system, std::move(error.description),
          error.domain == Error::Domain::vpn ? error.code : 0};
}

VpnError VpnError::as_provision_error() const {
  // Errors of other kinds pass unchanged, so converting twice does no harm.
  if (kind != system) return *this;
  switch (vpn_code) {
    case Error::configuration_invalid:
      return {configurationInvalid};
    case Error::configuration_disabled:
      return {configurationDisabled};
    case Error::configuration_stale:
      return {configurationStaleAfterRetry};
    case Error::configuration_read_write_failed:
      return {denied};
    default:
      // Only here is the system's text kept; the named kinds above have none, so to_text() shows
      // their debug name, such as VpnProvisionError.denied.
      return {other, text};
  }
}

std::string VpnError::to_text() const {
  if (kind == timedOut) return text + " timed out; the system networking service is unresponsive";
  if (kind == indeterminate)
    return text + " was interrupted; the resulting VPN preference state is indeterminate";
  return text.empty() ? to_debug() : text;
}

std::string VpnError::to_debug() const {
  // The names are looked up by kind and must stay in the order of the enumerators.
  constexpr text::EnumTable<Kind> names{
      {"CancellationError", "VpnLifecycleTimeoutError", "VpnPreferenceStateIndeterminateError",
       "SystemError", "VpnOperationLockError", "VpnProvisionError.other",
       "VpnProvisionError.denied", "VpnProvisionError.configurationDisabled",
       "VpnProvisionError.configurationInvalid", "VpnProvisionError.configurationStaleAfterRetry"}};
  return names[kind] + (text.empty() ? "" : "(" + text::quoted(text) + ")");
}

}  // namespace vpn_lifecycle
