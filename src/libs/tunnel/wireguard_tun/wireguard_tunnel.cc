#include "wireguard_tun/wireguard_tunnel.h"

#include "async/yield.h"
#include "events/log.h"
#include "wireguard_tun/affinity_tag.h"

namespace wireguard_tun {

using glissade::EngineOutcome;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// The edge keeps only the newest of a device's sessions that have carried nothing yet. The race
// has asked for one over either family, and the loser's may have come later and taken our session's
// place. So the tunnel soon shakes hands once more. Nothing undoes that: the edge refuses older
// initiations. It also refuses one that follows another within 20 ms.
constexpr std::chrono::milliseconds until_sole_handshake(250);

constexpr std::chrono::seconds longest_doubt(5);
constexpr std::chrono::milliseconds between_handshakes_in_doubt(2500);

// An interface whose queue is full has room again in a moment. The datagrams that it refuses for
// longer are lost, as on any link.
constexpr int most_waits_for_buffers = 100;
constexpr std::chrono::microseconds wait_for_buffers(10);

WireguardTunnel::WireguardTunnel(WireguardHappyEyeballsData won, TagListener listener)
    : engine_(std::move(won.engine)),
      socket_(std::move(won.socket)),
      affinity_tag_(won.affinity_tag),
      listener_(std::move(listener)),
      next_handshake_at_(async::after(until_sole_handshake)) {
  async::ReceiveBatch::coalesce(socket_);
}

std::span<std::uint8_t> WireguardTunnel::room() {
  return outgoing_.room(tunnel_protocol::largest_packet + glissade::transport_overhead);
}

void WireguardTunnel::gather(const EngineOutcome& outcome) {
  if (outcome.kind != EngineOutcome::SendTransport && outcome.kind != EngineOutcome::SendDatagram)
    return;
  add_session_affinity_tag(affinity_tag_, outcome.bytes.first<8>());
  outgoing_.add(last_size_ = outcome.bytes.size());
}

auto WireguardTunnel::encapsulate(std::span<const std::uint8_t> packet) -> Result<Encapsulated> {
  EngineOutcome outcome = engine_.encapsulate(packet, room());
  gather(outcome);
  return outcome.kind == EngineOutcome::SendDatagram ? Encapsulated::retry : Encapsulated::taken;
}

// Anything else may be what a router or host has answered to an earlier datagram. Anybody could
// have forged that, so it is only a reason to ask the edge itself.
static bool is_of_the_socket_itself(std::error_code error) {
  using enum std::errc;
  return error == bad_file_descriptor || error == not_a_socket || error == not_connected ||
         error == invalid_argument || error == address_not_available;
}

// Several may wait here at once; whoever finds the socket ready sends for all.
async::Task<Result<>> WireguardTunnel::flush() {
  for (int waits = 0; !outgoing_.empty();) {
    auto sent = co_await async::send_batch(socket_, outgoing_);
    if (sent) continue;
    if (is_of_the_socket_itself(sent.error()))
      co_return std::unexpected(Failure{Failure::SocketSend, tunnel_protocol::SocketSendFailContext{
                                                                 sent.error(), {}, last_size_}});
    if (sent.error() != std::errc::no_buffer_space) {
      heed(sent.error());
      continue;
    }
    if (waits++ == most_waits_for_buffers) {
      outgoing_.clear();
    } else {
      co_await async::sleep(wait_for_buffers);
    }
  }
  co_return {};
}

async::Task<Failure> WireguardTunnel::receive(tunnel_protocol::PacketSink* sink) {
  while (true) {
    auto received = co_await async::receive_batch(socket_, incoming_);
    if (received) {
      for (auto& datagram : incoming_.datagrams()) decapsulate(datagram.bytes, *sink);
      sink->end_batch();
    } else if (is_of_the_socket_itself(received.error())) {
      co_return Failure{Failure::SocketRecv, received.error()};
    } else {
      heed(received.error());
    }
    if (std::exchange(has_replies_, false)) {
      if (auto sent = co_await flush(); !sent) co_return sent.error();
    }
    co_await async::yield();
  }
}

void WireguardTunnel::heed(std::error_code complaint) {
  if (std::exchange(last_complaint_, complaint) != complaint) {
    LOG_DEBUG("The way to the edge has reported an error").with("error", error::IoError(complaint));
  }
  if (doubt_ || complaint == std::errc::message_size) return;
  doubt_.emplace(async::after(longest_doubt));
  if (next_handshake_at_ == async::never) next_handshake_at_ = async::now();
}

void WireguardTunnel::decapsulate(std::span<std::uint8_t> datagram,
                                  tunnel_protocol::PacketSink& sink) {
  if (!sink.admits_size(datagram.size())) return;
  std::uint32_t tag = clear_session_affinity_tag(datagram.first<8>());
  // A reply that finds the batch full is lost, as it could be on any link.
  std::array<std::uint8_t, 2 * sizeof(glissade::HandshakeResponse)> lost_reply;
  auto out = room();
  EngineOutcome outcome =
      engine_.decapsulate(std::nullopt, datagram, out.empty() ? lost_reply : out);
  switch (outcome.kind) {
    case EngineOutcome::DeliverIpv4:
    case EngineOutcome::DeliverIpv6:
      return sink.deliver(outcome.bytes);
    case EngineOutcome::SendTransport:
      adopt_tag(tag);  // it was the response to our handshake, and authentic
      if (doubt_) {
        doubt_->is_refuted = true;
        next_handshake_at_ = async::never;
      }
      [[fallthrough]];
    case EngineOutcome::SendDatagram:
      if (!out.empty()) gather(outcome);
      has_replies_ = true;
      return;
    case EngineOutcome::Idle:
    case EngineOutcome::Failed:
      return;
  }
}

void WireguardTunnel::adopt_tag(std::uint32_t tag) {
  bool has_changed = tag != affinity_tag_;
  if (has_changed) LOG_DEBUG("Updating session affinity {}->{}", affinity_tag_, tag);
  affinity_tag_ = tag;
  listener_(tag, has_changed);
}

async::Task<Result<>> WireguardTunnel::tick() {
  if (doubt_ && async::now() >= doubt_->until) {
    const Doubt over = *std::exchange(doubt_, std::nullopt);
    if (!over.is_refuted) co_return std::unexpected(Failure{Failure::ExpireConnection});
  }
  if (!has_room()) {
    if (auto sent = co_await flush(); !sent || !has_room()) co_return sent;
  }
  EngineOutcome outcome;
  if (async::now() < next_handshake_at_) {
    outcome = engine_.update_timers(room());
  } else {
    const bool is_in_doubt = doubt_ && !doubt_->is_refuted;
    outcome = engine_.format_handshake_initiation(room(), is_in_doubt);
    next_handshake_at_ = is_in_doubt ? async::after(between_handshakes_in_doubt) : async::never;
  }
  if (outcome.kind == EngineOutcome::Failed)
    co_return std::unexpected(Failure{Failure::ExpireConnection});
  if (outcome.kind == EngineOutcome::Idle) co_return {};
  gather(outcome);
  co_return co_await flush();
}

Result<ip::SocketAddress> WireguardTunnel::local_address() {
  auto address = async::local_address(socket_.descriptor());
  if (!address) return std::unexpected(Failure{Failure::LocalAddress, address.error()});
  return *address;
}

async::Task<Result<vayl_stats::TunnelConnectionStats>> WireguardTunnel::stats() {
  auto counted = engine_.stats();
  co_return vayl_stats::TunnelConnectionStats{
      .protocol = vayl_stats::TunnelConnectionProtocol::Wireguard,
      .time_since_handshake = counted.time_since_handshake,
      .bytes_sent = counted.bytes_sent,
      .bytes_received = counted.bytes_received,
      .estimated_loss = counted.estimated_loss,
      .estimated_latency_ms = counted.handshake_rtt_ms};
}

}  // namespace wireguard_tun
