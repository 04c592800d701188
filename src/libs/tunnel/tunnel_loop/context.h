#pragma once

#include <cstdint>
#include <vector>

#include "ip/socket_address.h"

namespace tunnel_loop {

// The parameters of a tunnel that are fixed before its loop starts.
struct TunnelLoopContext {
  std::vector<ip::Address> check_addrs;    // where the inside-tunnel check connects to
  std::vector<ip::Address> doh_resolvers;  // whose TCP handshakes are clamped
  ip::SocketAddress edge_peer_addr;
  ip::Address local_ipv6, local_ipv4;  // of the device
  std::uint16_t mtu = 0;               // the same
  bool skip_martian_check = false;     // lets packets of other sources pass
  bool enable_doh_mss_clamp = false;
  bool drop_multicast = false;
};

}  // namespace tunnel_loop
