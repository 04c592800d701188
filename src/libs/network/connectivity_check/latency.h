#pragma once

#include <cstdint>
#include <optional>

#include "async/task.h"
#include "ip/socket_address.h"

namespace connectivity_check {

struct LatencyProbeResult {
  std::optional<std::uint64_t> tcp_rtt_us;  // unless the kernel does not tell it
  std::uint64_t tls_handshake_us = 0;
};

// Measures the way to an address of the edge by one TLS handshake, and records that in the
// statistics. Nothing when it fails, which may take a minute.
async::Task<std::optional<LatencyProbeResult>> outside_tunnel_latency(ip::SocketAddress endpoint);

}  // namespace connectivity_check
