#pragma once

#include <variant>

#include "packet_tunnel_types/addresses.h"
#include "packet_tunnel_types/wire_values.h"

namespace packet_tunnel_types {

struct Disconnected {};
struct Connecting {};
struct Connected {
  TunnelSocketProtocol via = TunnelSocketProtocol::Udp;
  ip::Address source_ip;        // of the connection to the edge
  ip::SocketAddress peer_addr;  // the edge
  PacketTunnelInterface tunnel_interface;
  RECORD(Connected);
};
struct Failed {
  PacketTunnelFailureReason reason = PacketTunnelFailureReason::Timeout;
  RECORD(Failed);
};
struct PublishingDns {};

// A PacketTunnelState with what accompanies it.
struct ProviderState : std::variant<Disconnected, Connecting, Connected, Failed, PublishingDns> {
  using variant::variant;
  UNION(ProviderState);
};

}  // namespace packet_tunnel_types
