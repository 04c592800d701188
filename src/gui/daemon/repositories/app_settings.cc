/*
 * Works out which choices the app can offer and which permissions hold right now, from the
 * settings, the clock and derived, which may be missing and then grants nothing. Answers that
 * depend on an end time can change without any new settings.
 */
#include "repositories/app_settings.h"

#include "async/time.h"

namespace repositories {

using settings::VaylTunnelProtocol;
using vayl_ipc::OperationMode;

namespace {

// Strictly later: what ends exactly now has ended.
bool is_ahead(timing::WallTime time) { return time > async::wall_now(); }

}  // namespace

std::vector<OperationMode> CompositeAppSettings::available_operation_modes() const {
  using enum OperationMode;
  const OperationMode current = app_settings.operation_mode;
  if (is_gatefold()) {
    // Switching stays within this pair: with Vayl as the current mode the list is just {Vayl},
    // even when switching is allowed.
    if ((current == DnsOverHttps || current == VaylWithDnsOverHttps) && derived &&
        derived->allow_mode_switch)
      return {DnsOverHttps, VaylWithDnsOverHttps};
    return {current};
  }
  std::vector<OperationMode> modes = {DnsOverHttps, DnsOverTls, Vayl, VaylWithDnsOverHttps,
                                      VaylWithDnsOverTls};
  if (app_settings.vayl_tunnel_protocol == VaylTunnelProtocol::Masque) modes.push_back(VaylProxy);
  modes.push_back(TunnelOnly);
  return modes;
}

bool CompositeAppSettings::is_auto_connect_enabled() const {
  return is_gatefold() && app_settings.auto_connect.value_or(0) > 0;
}

bool CompositeAppSettings::is_admin_override_active() const {
  // The lock wins over an override that has not run out yet.
  if (is_gatefold() && app_settings.switch_locked) return false;
  return derived && derived->override_end && is_ahead(*derived->override_end);
}

bool CompositeAppSettings::is_lan_access_active() const {
  if (!derived || !derived->lan_access_enabled) return false;
  // Without an end the access stays open.
  return !derived->lan_allow_end || is_ahead(*derived->lan_allow_end);
}

bool CompositeAppSettings::can_request_lan_access() const {
  return is_gatefold() &&
         !std::holds_alternative<api_wire::NotAllowed>(app_settings.lan_allow_minutes);
}

bool CompositeAppSettings::is_switch_locked() const {
  return is_gatefold() && app_settings.switch_locked;
}

bool uses_tunnel(OperationMode mode) {
  using enum OperationMode;
  // Named by exclusion, so a mode added later counts as using the tunnel unless it is listed here.
  return mode != DnsOverHttps && mode != DnsOverTls && mode != PostureOnly;
}

}  // namespace repositories
