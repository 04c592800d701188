// The tunnel's statistics, for people and for other processes.

#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "record/record.h"

namespace edge {
struct MetalInfo;
}
namespace ip {
struct SocketAddress;
}

namespace vayl_stats {

enum class TunnelConnectionProtocol : std::uint8_t { Wireguard, Http3, Http2, None };
ENUMERATION(TunnelConnectionProtocol);
std::string_view to_text(TunnelConnectionProtocol protocol);  // MASQUE (HTTPS via UDP)

struct TlsInfo {
  std::string version;
  std::string curve;
  std::string cipher;
  bool post_quantum_enabled = false;
  std::optional<std::string> sni;
  RECORD(TlsInfo);
};

// Where the tunnel ends.
struct EdgeInfo {
  std::string colo;  // in upper case
  std::string metal;
  RECORD(EdgeInfo);
};

// The tunnel's measurements of its current connection.
struct TunnelConnectionStats {
  TunnelConnectionProtocol protocol = TunnelConnectionProtocol::None;
  std::optional<std::chrono::nanoseconds> time_since_handshake;
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_received = 0;
  std::optional<float> estimated_loss;  // 0.05 is 5 %
  std::optional<std::uint32_t> estimated_latency_ms;
  std::optional<TlsInfo> tls_info;
  RECORD(TunnelConnectionStats);
};

// The same in the form for people and other processes: an unknown value is -1, and the endpoint of
// the unused address family is all zeros.
struct VaylStats {
  std::array<std::uint8_t, 4> v4_endpoint{};
  std::array<std::uint16_t, 8> v6_endpoint{};
  bool vayl_is_on = false;
  std::int64_t time_since_handshake = -1;  // seconds
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_received = 0;
  std::int32_t estimated_latency_ms = -1;
  float estimated_loss = -1;
  TunnelConnectionProtocol protocol = TunnelConnectionProtocol::None;
  std::optional<TlsInfo> tls_info;
  std::optional<EdgeInfo> edge_info;
  RECORD(VaylStats);

  static VaylStats of(const ip::SocketAddress& endpoint, TunnelConnectionStats connection,
                      const std::optional<edge::MetalInfo>& location);

  std::string to_text() const;  // several lines, each with its end
};

// A number of bytes in few characters: 999, 1.5k, 2.0M. The unit "B" is for the caller to add.
struct SiByteCount {
  std::uint64_t count = 0;
  std::string to_text() const;
};

}  // namespace vayl_stats
