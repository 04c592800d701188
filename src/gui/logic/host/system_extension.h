// The packet-tunnel extension and its VPN configuration, as the system lets the app handle them.

#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "async/task.h"
#include "state/events.h"
#include "vpn_lifecycle/install_state.h"

namespace host {

using vpn_lifecycle::SysexInstallState;

struct VpnProvisionError {
  enum Code : std::uint8_t {
    denied,    // VPN_PROVISION_DENIED: by the user
    disabled,  // VPN_PROFILE_DISABLED: turned off in the system's settings
    invalid,   // VPN_PROFILE_INVALID
    stale,     // VPN_PROFILE_STALE
    other,     // VPN_PROVISION_OTHER: `reason` says what
  };
  Code code = other;
  std::string reason;

  std::string_view code_text() const;
  std::string to_text() const;
};

class SystemExtension {
 public:
  using Result = std::expected<void, VpnProvisionError>;
  virtual ~SystemExtension() = default;

  virtual async::Task<SysexInstallState> get_status() = 0;
  virtual async::Task<Result> install() = 0;
  // Puts the app's own copy in the place of another one, after stopping that.
  virtual async::Task<Result> replace() = 0;
  // Adds the VPN configuration, for which the system asks the user.
  virtual async::Task<Result> approve_vpn_config() = 0;
  virtual void open_system_settings_for_approval() = 0;
  virtual bool open_system_settings_for_vpn() = 0;  // whether they were opened

  virtual const state::Events<SysexInstallState>& states() const = 0;
};

}  // namespace host
