// For tests and measurements: one end of a tunnel whose other end is the same, with no edge
// between.

#pragma once

#include "tunnel_loop/fixed_connection.h"
#include "tunnel_loop/tunnel_loop.h"
#include "wireguard_tun/wireguard_tunnel.h"

namespace wireguard_tun {

// The first packet begins the handshake. The keys follow from the two socket addresses.
inline async::Task<tunnel_protocol::TunnelConnectionError> run_bare_tunnel(
    vayl_tun::PacketIo device, async::UdpSocket socket) {
  auto key_of = [](const ip::SocketAddress& end) {
    return glissade::Key(glissade::b2s_hash(end.address.bytes(), glissade::bytes_of(end.port)));
  };
  auto engine = glissade::PeerEngine::create(
      {key_of(*async::local_address(socket.descriptor())),
       glissade::public_key_of(key_of(*async::peer_address(socket.descriptor())))});
  auto protocol = std::make_unique<WireguardTunnel>(
      WireguardHappyEyeballsData{*std::move(engine), 0, std::move(socket)}, [](auto, auto) {});
  co_return co_await tunnel_loop::tunnel_loop(
      {.connection = std::make_unique<tunnel_loop::FixedConnection>(std::move(protocol)),
       .context = {.skip_martian_check = true},
       .device = std::move(device),
       .messages = async::channel<tunnel_loop::ConnectionMessage>(1).receiver});
}

}  // namespace wireguard_tun
