/*
 * Finds out whether the machine has moved to another network since the last run, by comparing the
 * local addresses from which the system would reach the first edge endpoint. If none is shared
 * with the last known set, the learnt idle timeouts are forgotten.
 */
#include "vayl_packet_tunnel/uplink.h"

#include <algorithm>
#include <utility>

#include "async/udp.h"
#include "edge_dialer/idle_timeout.h"
#include "events/log.h"

namespace vayl_packet_tunnel {

namespace {

// The addresses from which the system would send to the edge. Nothing is sent.
std::vector<ip::Address> source_addresses(const registration::VaylSocketAddrPair& edge) {
  std::vector<ip::Address> sources;
  for (const ip::SocketAddress& remote : {edge.v4, edge.v6}) {
    if (remote.address.is_unspecified()) continue;
    auto socket = async::UdpSocket::open(remote.address);
    // Connecting a UDP socket sends no packet, but makes the system pick a route and with it the
    // local address read below.
    if (!socket || !socket->connect(remote)) continue;
    if (auto local = async::local_address(socket->descriptor())) sources.push_back(local->address);
  }
  return sources;
}

}  // namespace

void note_uplink(const std::vector<registration::VaylSocketAddrPair>& endpoints) {
  static std::vector<ip::Address> last;
  auto sources =
      endpoints.empty() ? std::vector<ip::Address>() : source_addresses(endpoints.front());
  // Without a route the old set stays, so a moment offline is no change.
  if (sources.empty()) return;
  const auto before = std::exchange(last, sources);
  if (std::ranges::find_first_of(sources, before) != sources.end()) return;
  LOG_DEBUG("Resetting idle timeouts on network change");
  edge_dialer::forget_idle_timeouts();
}

}  // namespace vayl_packet_tunnel
