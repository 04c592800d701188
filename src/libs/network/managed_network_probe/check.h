#pragma once

#include <string>

#include "async/task.h"
#include "async/time.h"
#include "managed_networks/alternate_network.h"
#include "tls/client_config.h"

// Finding out whether the device is on a managed network, by the TLS server that answers only
// there.
namespace managed_network_probe {

// The TLS configuration for checks without a fingerprint, and the time limit of each check.
struct TlsConfiguration {
  tls::ClientConfig config;
  async::Duration timeout = std::chrono::seconds(5);

  // With the built-in roots.
  static TlsConfiguration standard();
};

struct AlternateNetworkCheckResult {
  enum Kind {
    FingerprintMatched,
    TLSConnectionSucceeded,
    FailedToGetFingerprint,
    TimedOut,
    FailedToEstablishTlsConnection,
    FingerprintMismatch,
    NotSupported,
  };

  Kind kind = NotSupported;
  // The network's name, or why the check failed; shown in the parentheses of the text.
  std::string detail;

  bool detected() const { return kind == FingerprintMatched || kind == TLSConnectionSucceeded; }

  std::string to_text() const;  // FailedToGetFingerprint(FailedToConnect(TlsHandshakeFailed(...)))
};

// Makes one attempt to recognise the network.
async::Task<AlternateNetworkCheckResult> perform_check(managed_networks::AlternateNetwork network,
                                                       TlsConfiguration configuration);

}  // namespace managed_network_probe
