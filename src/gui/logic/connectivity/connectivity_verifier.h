// Whether this computer's programs can fetch a page of the service, over the way that their traffic
// takes: the tunnel, or the local proxy.

#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "async/task.h"
#include "async/time.h"

namespace connectivity {

enum class ConnectivityVerificationStatus : std::uint8_t {
  idle,  // there is nothing to verify
  in_progress,
  verified,
  cert_error,  // the server's certificate is not trusted: somebody reads the traffic
  unable_to_connect,
};

struct ConnectivityProbeTarget {
  std::optional<std::uint16_t> proxy_port;  // of the local proxy; none: straight out
  bool operator==(const ConnectivityProbeTarget&) const = default;
};

using Verify =
    std::function<async::Task<ConnectivityVerificationStatus>(ConnectivityProbeTarget target)>;

// Three attempts, two seconds apart; a certificate that is not trusted ends them. Any response of
// the server will do.
async::Task<ConnectivityVerificationStatus> verify_connectivity(ConnectivityProbeTarget target);
// The same with another way to try once.
async::Task<ConnectivityVerificationStatus> verify_with(Verify attempt,
                                                        ConnectivityProbeTarget target);

}  // namespace connectivity
