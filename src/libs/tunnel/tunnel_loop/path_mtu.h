// The device's MTU follows what the connection finds out about its path.

#pragma once

#include <optional>

#include "machine/network_interface.h"
#include "tunnel_loop/loop_connection.h"
#include "vayl_tun/packet_io.h"

namespace tunnel_loop {

class MtuFollower {
 public:
  static constexpr std::uint16_t least_mtu = 1147;  // that the device is given

  MtuFollower(std::uint16_t device_mtu, const ip::SocketAddress& edge)
      : device_mtu_(device_mtu), edge_(edge) {}

  // Returns the tunnel's MTU state when it has changed. Fails for an IPv6 path that is too small.
  tunnel_protocol::Result<std::optional<machine::TunMtuState>> on_path_mtu(
      std::size_t path_mtu, LoopConnection& connection, vayl_tun::PacketIo& device);

 private:
  void adjust(std::uint16_t mtu, LoopConnection& connection, vayl_tun::PacketIo& device);

  std::uint16_t device_mtu_;
  ip::SocketAddress edge_;
  std::optional<machine::TunMtuState> published_;
};

}  // namespace tunnel_loop
