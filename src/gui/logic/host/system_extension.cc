/*
 * Gives each provisioning error a fixed code text, followed by a colon and the reason if there is
 * one, as in "VPN_PROFILE_STALE: expired".
 */
#include "host/system_extension.h"

namespace host {

std::string_view VpnProvisionError::code_text() const {
  switch (code) {
    case denied:
      return "VPN_PROVISION_DENIED";
    case disabled:
      return "VPN_PROFILE_DISABLED";
    case invalid:
      return "VPN_PROFILE_INVALID";
    case stale:
      return "VPN_PROFILE_STALE";
    case other:
      break;
  }
  return "VPN_PROVISION_OTHER";
}

std::string VpnProvisionError::to_text() const {
  return std::string(code_text()) + (reason.empty() ? "" : ": " + reason);
}

}  // namespace host
