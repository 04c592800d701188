/*
 * Carries IP packets between the device and the protocol. Outgoing packets are read in turns,
 * checked, perhaps changed, encapsulated and then flushed together. Incoming ones reach deliver()
 * through the sink interface and gather in the device until end_batch() writes them. Writing
 * happens in plain functions that cannot end the loop themselves, so a failure goes through a
 * oneshot channel to writing_failed(), which the loop awaits.
 */
#include "tunnel_loop/packet_pump.h"

#include <algorithm>

#include "async/select.h"
#include "async/yield.h"
#include "error/try.h"
#include "events/log.h"
#include "l3forge/packet.h"
#include "l3forge/packet_rewrite.h"
#include "l3forge/udp_packet.h"
#include "record/describe.h"
#include "text/hex.h"
#include "tunnel_loop/path_mtu.h"

namespace tunnel_loop {

using l3forge::Packet;
using tunnel_protocol::TunnelProtocol;

namespace {

// Then the other direction has its turn, in which the acknowledgements for these come.
constexpr int most_packets_in_a_turn = 128;
// Answers of the resolver then fit into the smallest tunnel.
constexpr std::uint16_t doh_mss = 1075;
// Longer packets are taken to be no handshake and skip the search for a segment size, which spares
// bulk data the work.
constexpr std::size_t largest_tcp_handshake = 199;

// Both limits are themselves allowed. A refused packet is counted in the counter of the side it
// failed on, which the caller picks for its direction.
bool is_within_bounds(std::size_t size, std::uint64_t& too_small, std::uint64_t& too_large) {
  if (size < tunnel_protocol::smallest_packet) return ++too_small, false;
  if (size > tunnel_protocol::largest_packet) return ++too_large, false;
  return true;
}

// Whether the segment size had to be lowered.
bool clamp(std::span<std::uint8_t> packet, std::string_view flags) {
  auto found = l3forge::clamp_tcp_mss(packet, doh_mss);
  // An empty optional compares below any number, so a packet without the option counts as
  // unchanged. A found size of 1460 goes on to be logged and counted, one of 1000 does not.
  if (found <= doh_mss) return false;
  LOG_TRACE("clamped DNS {} MSS", flags).with("old_mss", *found).with("max_mss", doh_mss);
  return true;
}

}  // namespace

DESCRIBE_RECORD(TunnelLoopStats) {
  record.field("tun_packet_too_large", tun_packet_too_large);
  record.field("edge_packet_too_large", edge_packet_too_large);
  record.field("tun_packet_too_small", tun_packet_too_small);
  record.field("edge_packet_too_small", edge_packet_too_small);
  record.field("tun_packet_martian", tun_packet_martian);
  record.field("tun_packet_unhandled", tun_packet_unhandled);
  record.field("dropped_edge_packet", dropped_edge_packet);
  record.field("dropped_tun_packet", dropped_tun_packet);
  record.field("dropped_dns_packet", dropped_dns_packet);
  record.field("successfully_retried_tun_packet", successfully_retried_tun_packet);
  record.field("clamped_doh_mss_on_egress", clamped_doh_mss_on_egress);
  record.field("clamped_doh_mss_on_ingress", clamped_doh_mss_on_ingress);
}

// Waits for the first packet of a turn, then takes what else is ready without waiting, so that one
// flush serves them all. Packets that are refused count towards the turn too.
async::Task<PacketPump::Failure> PacketPump::device_to_edge(TunnelProtocol* protocol) {
  while (true) {
    auto packet = co_await device_.read();
    for (int count = 1; packet; ++count) {
      if (packet->empty()) co_return Failure{Failure::TunReadBrokenPipe};
      if (prepare_for_edge(*packet)) {
        // Flushing is what makes room, so it is repeated until the protocol can take a packet. A
        // failed flush ends the loop here.
        while (!protocol->has_room()) {
          if (auto sent = co_await protocol->flush(); !sent) co_return sent.error();
        }
        if (auto taken = encapsulate(*protocol, *packet); !taken) co_return taken.error();
      }
      // Leaves packet holding a value, so the test for a read error below passes over a turn that
      // was merely full.
      if (count == most_packets_in_a_turn) break;
      packet = device_.try_read();
    }
    // An empty device is the normal end of a turn. Another error ends the task at once, without
    // the flush.
    if (!packet && packet.error() != std::errc::operation_would_block)
      co_return Failure{Failure::TunLeaseRead, packet.error()};
    if (auto sent = co_await protocol->flush(); !sent) co_return sent.error();
    co_await async::yield();
  }
}

// Returns whether the packet may go to the edge. Changes come last, so that only packets which
// pass all the checks are altered or counted as clamped.
bool PacketPump::prepare_for_edge(std::span<std::uint8_t> bytes) {
  auto packet = Packet::parse(bytes);
  if (!packet) {
    LOG_ERROR("Invalid IP packet {} {}", packet.error(), text::to_hex(bytes));
    return false;
  }
  ip::Address destination = packet->destination();
  if (destination.is_loopback() || destination.is_unspecified() ||
      (context_.drop_multicast && destination.is_multicast())) {
    ++stats_.tun_packet_unhandled;
    return false;
  }
  // The expected source depends on the IP version of the packet, as the device has one address for
  // each.
  if (!context_.skip_martian_check &&
      packet->source() != (packet->is_v6() ? context_.local_ipv6 : context_.local_ipv4)) {
    LOG_WARN("Dropping martian, tun should not have seen this: {}", packet->display());
    ++stats_.tun_packet_martian;
    return false;
  }
  if (!is_within_bounds(bytes.size(), stats_.tun_packet_too_small, stats_.tun_packet_too_large))
    return false;
  if (clamps(bytes.size()) && packet->has_tcp_flags(Packet::syn) && is_doh_resolver(destination)) {
    stats_.clamped_doh_mss_on_egress += clamp(bytes, "SYN");
  }
  fit_segment_size(bytes);
  return true;
}

tunnel_protocol::Result<> PacketPump::encapsulate(TunnelProtocol& protocol,
                                                  std::span<const std::uint8_t> packet) {
  using enum TunnelProtocol::Encapsulated;
  if (TRY(protocol.encapsulate(packet)) == taken) return {};
  // A refusal is no error: the packet is offered a second time if there is room, and otherwise
  // dropped and counted. Only an error of the protocol itself reaches the caller.
  bool is_taken = protocol.has_room() && TRY(protocol.encapsulate(packet)) == taken;
  ++(is_taken ? stats_.successfully_retried_tun_packet : stats_.dropped_tun_packet);
  return {};
}

// Asking has an effect: a size that is refused is counted as a dropped packet from the edge.
bool PacketPump::admits_size(std::size_t size) {
  return is_within_bounds(size, stats_.edge_packet_too_small, stats_.edge_packet_too_large);
}

void PacketPump::deliver(std::span<std::uint8_t> bytes) {
  if (!admits_size(bytes.size())) return;
  if (clamps(bytes.size())) {
    // A packet that does not parse is only left unclamped here; it still goes to the device.
    auto packet = Packet::parse(bytes);
    if (packet && packet->has_tcp_flags(Packet::syn_ack) && is_doh_resolver(packet->source())) {
      stats_.clamped_doh_mss_on_ingress += clamp(bytes, "SYN+ACK");
    }
  }
  fit_segment_size(bytes);
  if (!device_.add(bytes)) ++stats_.dropped_edge_packet;
}

void PacketPump::inject(const DnsChannelResponse& answer) {
  auto packet = l3forge::build_udp_packet(answer.source, answer.destination, answer.message, 1);
  if (!packet) {
    LOG_WARN(
        "Failed to build DNS response packet. Dropping. Error: {} bytes do not go from {} to {}",
        answer.message.size(), answer.source, answer.destination);
    return;
  }
  device_.add(*packet);
  // Written at once, since this answer is not part of a batch that end_batch() would finish.
  stats_.dropped_dns_packet += write_gathered();
}

bool PacketPump::clamps(std::size_t packet_size) const {
  return context_.enable_doh_mss_clamp && packet_size <= largest_tcp_handshake;
}

// A system that keeps IPv6 on so narrow a link cannot be told to send less than 1280 bytes, and its
// TCP would hang at the first full segment. Nor would it ask its peers for smaller ones.
void PacketPump::fit_segment_size(std::span<std::uint8_t> packet) const {
  // On an unknown path the least MTU of 1147 applies, which gives segments of 1107 bytes over IPv4
  // and 1087 over IPv6. On a known path an empty narrow_mtu() means there is nothing to limit.
  auto mtu = is_path_known_ ? device_.narrow_mtu() : MtuFollower::least_mtu;
  if (!mtu || packet.size() > largest_tcp_handshake) return;
  // The upper half of the first byte is the IP version. An IPv6 header has 40 bytes and an IPv4
  // header 20, each followed by 20 of TCP, without options.
  int headers = packet[0] >> 4 == 6 ? 60 : 40;
  // The comparison keeps the subtraction from going below zero and wrapping in the cast.
  if (*mtu > headers) l3forge::clamp_tcp_mss(packet, std::uint16_t(*mtu - headers));
}

bool PacketPump::is_doh_resolver(const ip::Address& address) const {
  return std::ranges::find(context_.doh_resolvers, address) != context_.doh_resolvers.end();
}

std::size_t PacketPump::write_gathered() {
  auto dropped = device_.flush();
  // A failure counts no packets as dropped, because it ends the loop through writing_failed().
  if (!dropped) write_failure_.sender.send(dropped.error());
  return dropped.value_or(0);
}

// Completes with whichever comes first: an error met while flushing, or one met later while the
// backlog is written out. The sender lives as long as the pump, so the received value is there to
// dereference.
async::Task<PacketPump::Failure> PacketPump::writing_failed() {
  std::error_code failure = co_await async::select(
      async::on(write_failure_.receiver.receive(), [](auto at_once) { return *at_once; }),
      async::on(device_.drain_backlog(), [](std::error_code later) { return later; }));
  co_return Failure{Failure::TunLeaseWrite, failure};
}

}  // namespace tunnel_loop
