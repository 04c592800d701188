/*
 * Carries the verdicts of loss recovery over into the connection. apply_outcome visits the
 * acknowledged frames with Acknowledged, offers the largest acknowledged packet to path MTU
 * discovery, visits the lost frames with Lost, and then adds up the counters and clears the
 * outcome. Both visitors work on the same state: the packet space of the outcome's epoch, the
 * streams, the handshake flags and the path's MTU. send_anew takes the same route once recovery
 * has abandoned its packets into state.outcome.
 */
#include "corvel/outcome.h"

#include "events/log.h"

namespace corvel {
namespace {

// Numbers to acknowledge are kept as half-open ranges: when an ACK with largest 9 has arrived, {0,
// 10} takes out 0 to 9.
struct Acknowledged {
  // RFC 9000 section 13.2.4.
  void operator()(const sent::Ack& ack) { space.to_acknowledge.erase({0, ack.largest + 1}); }
  void operator()(const sent::Crypto& crypto) { space.crypto.send.on_acked(crypto.piece); }
  void operator()(const sent::Stream& stream) { state.streams.on_acked(stream); }
  void operator()(const frame::ResetStream& reset) { state.streams.on_acked(reset); }
  void operator()(const frame::HandshakeDone&) {
    state.handshake_done_acked = true;
    state.handshake_done_owed = false;
  }
  void operator()(const sent::MtuProbe& probe) {
    LOG_TRACE_TO(log_target, "{} pmtud probe acked; probe size {}", state.trace_id, probe.size);
    const std::size_t before = path.mtu();
    path.pmtud->successful_probe(probe.size, state.now);
    path.on_mtu_changed();
    if (state.trace && path.mtu() != before) state.trace->mtu_updated(before, path.mtu());
  }
  void operator()(const auto&) {}

  ConnectionState& state;
  Path& path;
  PacketSpace& space;
};

struct Lost {
  // The old ACK frame is not repeated. The flag makes a later packet carry a new one, built from
  // to_acknowledge as it stands then.
  void operator()(const sent::Ack&) { space.ack_owed = true; }
  void operator()(const sent::Crypto& crypto) {
    space.crypto.send.on_lost(crypto.piece);
    count_retransmission(crypto.piece.size);
  }
  void operator()(const sent::Stream& stream) {
    if (state.streams.on_lost(stream)) count_retransmission(stream.piece.size);
  }
  void operator()(const sent::Datagram&) { state.count(path, &Traffic::datagrams_lost); }
  void operator()(const sent::MtuProbe& probe) {
    LOG_TRACE_TO(log_target, "pmtud probe dropped: {}", probe.size);
    path.pmtud->failed_probe(probe.size, state.now);
    path.on_mtu_changed();
  }
  void operator()(const sent::NewConnectionId& id) {
    state.source_ids.on_advertisement_lost(id.sequence);
  }
  void operator()(const frame::RetireConnectionId& id) {
    state.destination_ids.on_retirement_lost(id.sequence);
  }
  void operator()(const frame::HandshakeDone&) {
    // Copies may travel in several packets, so one can be reported lost after another has been
    // acknowledged.
    state.handshake_done_owed = !state.handshake_done_acked;
  }
  // Unlike the catch-all of Acknowledged this one forwards, so a new kind of sent frame needs an
  // overload here or in streams.on_lost.
  void operator()(const auto& of_streams) { state.streams.on_lost(of_streams); }

  void count_retransmission(std::size_t size) {
    state.count(path, &Traffic::frames_retransmitted);
    state.count(path, &Traffic::stream_bytes_retransmitted, size);
  }

  ConnectionState& state;
  Path& path;
  PacketSpace& space;
};

}  // namespace

void apply_outcome(ConnectionState& state, Path& path) {
  corvel_recovery::Outcome& outcome = state.outcome;
  PacketSpace& space = state.spaces[outcome.epoch];
  for (const auto& frame : outcome.acked_frames)
    std::visit(Acknowledged{state, path, space}, frame);
  // Before the losses: data that has arrived says more than a probe that has not.
  if (path.pmtud && path.pmtud->on_packet_acked(outcome.largest_acked_packet, state.now))
    path.on_mtu_changed();
  for (const auto& frame : outcome.lost_frames) std::visit(Lost{state, path, space}, frame);

  state.count(path, &Traffic::packets_lost, outcome.lost_packets);
  state.count(path, &Traffic::bytes_lost, outcome.lost_bytes);
  state.stats.bytes_acked += outcome.acked_bytes;
  state.stats.packets_lost_spurious += outcome.spurious_losses;
  // Otherwise the next call would apply the same frames and add the same counts again.
  outcome.clear();
}

void send_anew(ConnectionState& state, Path& path, Epoch epoch) {
  path.recovery.abandon_packets(epoch, state.handshake_status(), state.now, state.outcome);
  apply_outcome(state, path);
}

}  // namespace corvel
