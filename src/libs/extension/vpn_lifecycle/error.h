#pragma once

#include <expected>
#include <string>

#include "network_extension/error.h"

namespace vpn_lifecycle {

// Why an operation on the VPN configuration or the extension failed.
struct VpnError {
  enum Kind {
    cancelled,
    timedOut,       // `text` names the operation
    indeterminate,  // the same; a write may have reached the system, or not
    system,         // `text` is the system's own
    lock,           // the VPN operation lock could not be had
    other,
    denied,
    configurationDisabled,
    configurationInvalid,
    configurationStaleAfterRetry,
  };

  static VpnError of(network_extension::Error error);
  // The meaning of the system's refusal for the provisioner.
  VpnError as_provision_error() const;

  std::string to_text() const;
  std::string to_debug() const;  // VpnProvisionError.denied

  Kind kind;
  std::string text = {};
  int vpn_code = 0;  // of `system`: a network_extension::Error::VpnCode, if it is one
};

template <class T = void>
using Result = std::expected<T, VpnError>;

inline std::unexpected<VpnError> fail(VpnError::Kind kind, std::string text = {}) {
  return std::unexpected(VpnError{kind, std::move(text)});
}

}  // namespace vpn_lifecycle
