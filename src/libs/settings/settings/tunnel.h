#pragma once

#include <cstdint>
#include <string>

#include "record/record.h"

namespace settings {

// Every text except "masque" is read as WireGuard.
enum class VaylTunnelProtocol : std::uint8_t { Masque, Wireguard };
ENUMERATION(VaylTunnelProtocol);

enum class MasqueHttpVersion : std::uint8_t { H2Only, H3Only, H3WithH2Fallback };
ENUMERATION(MasqueHttpVersion);

struct MasqueProtocolSettings {
  MasqueHttpVersion http_version = MasqueHttpVersion::H2Only;
  RECORD(MasqueProtocolSettings);

  std::string to_text() const;  // a line of its own, after a line break
};

// The post-quantum key agreement of the tunnel.
enum class PostQuantumSupport : std::uint8_t { EnabledWithDowngrades, Enabled, Disabled };
ENUMERATION(PostQuantumSupport);

// Who runs the tunnel: the daemon on its own device, or the packet-tunnel extension.
enum class TunnelProvider : std::uint8_t { Daemon, NetworkExtension };
ENUMERATION(TunnelProvider);

enum class SupportedCongestionControl : std::uint8_t { CwndMax, Cubic, Bbr2GCongestion };
ENUMERATION(SupportedCongestionControl);
// The name by which QUIC connections are configured with it.
std::string algorithm_name(SupportedCongestionControl control);

// The receive buffer of the tunnel's UDP socket.
class TunnelReceiveBuffer {
 public:
  constexpr TunnelReceiveBuffer() = default;
  // 0 leaves the size to the system. Sizes beyond the largest become the largest.
  explicit constexpr TunnelReceiveBuffer(std::uint32_t bytes)
      : bytes_(bytes < largest ? bytes : largest) {}

  constexpr bool is_os_default() const { return bytes_ == 0; }
  constexpr std::uint32_t bytes() const { return bytes_; }

  std::string to_text() const;   // "OS default", "65536 bytes"
  std::string to_debug() const;  // OsDefault, Bytes(65536)
  constexpr std::uint32_t to_form() const { return bytes_; }
  static constexpr TunnelReceiveBuffer from_form(std::uint32_t bytes) {
    return TunnelReceiveBuffer(bytes);
  }
  constexpr bool operator==(const TunnelReceiveBuffer&) const = default;

 private:
  static constexpr std::uint32_t largest = 8 << 20;
  std::uint32_t bytes_ = 0;
};

}  // namespace settings
