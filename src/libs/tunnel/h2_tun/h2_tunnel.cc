#include "h2_tun/h2_tunnel.h"

#include <fmt/format.h>

#include "async/yield.h"
#include "events/log.h"

namespace h2_tun {
namespace {

using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// A little more than the loop lets pass. Larger capsules are dropped by the socket.
constexpr std::size_t packet_room = 2048;
constexpr std::size_t batch_room = 64 * packet_room;

// Senders only learn from losses that they are too fast. So when there has been no room for this
// long, packets are dropped until there is: an upload would otherwise fill every buffer on its way,
// and whatever else is sent would wait behind it for seconds.
constexpr std::chrono::milliseconds longest_wait_for_room(20);
// Meanwhile this many small packets are taken all the same. Without them, a call beside the upload
// would have gaps.
constexpr std::size_t largest_small_packet = 300;
constexpr int most_extra_packets = 64;

}  // namespace

H2Tunnel::H2Tunnel(std::unique_ptr<H2EdgeConnection> connection, H2CapsuleEdgeConnection accepted)
    : connection_(std::move(connection)),
      metal_info_(std::move(accepted.metal_info)),
      idle_timeout_(std::move(accepted.idle_timeout)),
      socket_(std::move(accepted.stream)),
      stats_{.protocol = vayl_stats::TunnelConnectionProtocol::Http2,
             .tls_info = connection_->tls_info},
      stats_task_(async::spawn("run_tunnel_stats_reporting", run_tunnel_stats_reporting())) {}

// ---- Packets ----

auto H2Tunnel::encapsulate(std::span<const std::uint8_t> packet) -> Result<Encapsulated> {
  if (socket_.has_room()) {
    is_dropping_ = false;
    extra_packets_ = 0;
  } else if (packet.size() > largest_small_packet || extra_packets_ == most_extra_packets) {
    return Encapsulated::retry;
  } else {
    ++extra_packets_;
  }
  stats_.bytes_sent += last_size_ = packet.size();
  socket_.add(packet);
  return Encapsulated::taken;
}

async::Task<Result<>> H2Tunnel::flush() {
  const async::Duration patience = is_dropping_ ? async::Duration::zero() : longest_wait_for_room;
  auto room = co_await async::timeout(patience, socket_.room());
  is_dropping_ = !room;
  if (!room || *room) co_return {};
  co_return std::unexpected(Failure{
      Failure::SocketSend, tunnel_protocol::SocketSendFailContext{room->error(), {}, last_size_}});
}

async::Task<Failure> H2Tunnel::receive(tunnel_protocol::PacketSink* sink) {
  std::vector<std::uint8_t> batch(batch_room);
  while (true) {
    std::span room(batch);
    auto first = co_await socket_.recv(room.first(packet_room));
    if (!first) co_return Failure{Failure::SocketRecv, first.error()};
    std::optional<std::size_t> size = *first;
    while (size > 0u) {
      stats_.bytes_received += *size;
      sink->deliver(room.first(*size));
      room = room.subspan(*size);
      size = room.size() < packet_room ? std::nullopt : socket_.try_recv(room.first(packet_room));
    }
    sink->end_batch();
    if (size == 0u) {
      co_return Failure{Failure::SocketRecv, error::IoError(error::IoKind::broken_pipe,
                                                            "read 0 bytes from connection socket")};
    }
    co_await async::yield();
  }
}

// ---- Statistics ----

async::Task<Result<vayl_stats::TunnelConnectionStats>> H2Tunnel::stats() {
  update_tcp_stats();
  stats_.time_since_handshake = async::now() - connected_at_;
  co_return stats_;
}

void H2Tunnel::update_tcp_stats() {
  auto tcp = connection_->query_tcp_info();
  if (!tcp) {
    LOG_DEBUG_TO("vayl-connection-stats", "Failed to query TCP stats")
        .with("error", error::IoError(tcp.error()));
    return;
  }
  const float loss = tcp->bytes_sent == 0 ? 0
                                          : static_cast<float>(tcp->bytes_retransmitted) /
                                                static_cast<float>(tcp->bytes_sent);
  stats_.estimated_latency_ms = tcp->rtt_us / 1000;
  stats_.estimated_loss = loss;
  LOG_DEBUG_TO("vayl-connection-stats", "H2 tunnel TCP stats")
      .with("stats_type", "tcp")
      .with("rtt_us", tcp->rtt_us)
      .with("latency_ms", stats_.estimated_latency_ms)
      .with("bytes_sent", tcp->bytes_sent)
      .with("bytes_rexmit", tcp->bytes_retransmitted)
      .with("loss_rate", fmt::format("{:.2f}%", loss * 100));
}

async::Task<> H2Tunnel::run_tunnel_stats_reporting() {
  for (async::Interval timer(std::chrono::seconds(120));;) {
    co_await timer.tick();
    update_tcp_stats();
  }
}

}  // namespace h2_tun
