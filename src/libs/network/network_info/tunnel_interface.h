#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ip/address.h"

namespace network_info {

class DynamicStore;

struct TunnelInterfaceAddresses {
  std::optional<ip::Address> v4;
  std::optional<ip::Address> v6;

  std::string to_text() const;  // IPv4: 100.96.0.2, IPv6: fd00::2
  bool operator==(const TunnelInterfaceAddresses&) const = default;
};

// The interface that carries the tunnel, in the daemon or in the packet-tunnel extension.
struct VaylTunnelInterface {
  std::string name;
  std::uint32_t index = 0;
  TunnelInterfaceAddresses addresses;

  // For any user and any thread. Blocks.
  static std::optional<VaylTunnelInterface> find();
  static std::optional<VaylTunnelInterface> find(const DynamicStore& store);

  // Whether packets to this address would enter the tunnel. Blocks.
  bool has_route_to_ip(const ip::Address& address) const;

  std::string to_text() const;  // three lines
  bool operator==(const VaylTunnelInterface&) const = default;
};

}  // namespace network_info
