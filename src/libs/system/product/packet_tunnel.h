// The identifiers of the packet-tunnel extension and its VPN configuration.

#pragma once

#include <string_view>

namespace product {

inline constexpr std::string_view packet_tunnel_identifier = "com.quorvane.vayl.PacketTunnel";
inline constexpr std::string_view vpn_name = "Quorvane Vayl";

}  // namespace product
