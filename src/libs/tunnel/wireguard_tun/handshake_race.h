// The first handshake with one address of the edge.

#pragma once

#include <functional>

#include "async/udp.h"
#include "glissade/peer_engine.h"
#include "secret/secret.h"
#include "tunnel_protocol/errors.h"

namespace wireguard_tun {

struct RaceParameters {
  secret::Bytes client_secret_key;
  std::string server_public_key;            // Base64
  std::optional<std::uint32_t> cached_tag;  // of an earlier connection
  ip::SocketAddress peer;
  std::function<void()> on_response;  // when the first datagram has come; may be empty
};

// A session, and the socket that it was made on.
struct WireguardHappyEyeballsData {
  glissade::PeerEngine engine;
  std::uint32_t affinity_tag = 0;
  async::UdpSocket socket;
};

// `socket` is connected to the peer. Only its authentic response wins and gives its tag; whatever
// else comes is passed over, for two seconds after the initiation.
async::Task<tunnel_protocol::EstablishmentResult<WireguardHappyEyeballsData>>
perform_happy_eyeballs_race(async::UdpSocket socket, RaceParameters parameters);

}  // namespace wireguard_tun
