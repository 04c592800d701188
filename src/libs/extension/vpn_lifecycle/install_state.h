#pragma once

#include <string>

namespace vpn_lifecycle {

// How far the packet-tunnel extension is installed.
struct SysexInstallState {
  enum Kind {
    installed,  // `text` is its version
    failed,     // `text` says why
    notInstalled,
    installing,
    needsReplacement,  // another build is enabled than the app carries
    awaitingUserApproval,
    willCompleteAfterReboot,
    disabled,
    blockedBySystemPolicy,
  };

  std::string to_text() const;
  bool operator==(const SysexInstallState&) const = default;

  Kind kind = notInstalled;
  std::string text = {};
};

}  // namespace vpn_lifecycle
