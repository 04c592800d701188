// No datagram of a stranger harms an established tunnel, nor is it delivered. The first byte says
// whether it gets a true MAC1, which anybody can compute.

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "glissade/peer_engine.h"

using namespace glissade;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  Key client_key(b2s_hash({})), edge_key(b2s_hash(client_key.bytes));
  auto client = *PeerEngine::create({client_key, public_key_of(edge_key)});
  auto edge = *PeerEngine::create({edge_key, public_key_of(client_key)});
  std::array<std::uint8_t, 2048> a, b;
  client.decapsulate(
      {}, edge.decapsulate({}, client.format_handshake_initiation(a, true).bytes, b).bytes, a);
  client.format_handshake_initiation(a, true);

  std::vector<std::uint8_t> datagram(data + 1, data + size);
  if (auto type = type_of(datagram);
      data[0] & 1 && type && *type <= MessageType::HandshakeResponse) {
    std::size_t covered = (type == MessageType::HandshakeResponse ? sizeof(HandshakeResponse)
                                                                  : sizeof(HandshakeInitiation)) -
                          sizeof(Macs);
    std::ranges::copy(
        b2s_keyed_mac_16(mac1_key(public_key_of(client_key)), std::span(datagram).first(covered)),
        &datagram[covered]);
  }
  if (client.decapsulate(ip::Address(), datagram, a).kind != EngineOutcome::Idle) std::abort();
  return 0;
}
