#include "h3_tun/masque_tunnel.h"

#include "error/try.h"
#include "events/log.h"
#include "h3_tun/commands.h"
#include "h3_tun/proxy_task.h"

namespace h3_tun {
namespace {

using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// Has the connection deliver to the sink while this lives.
class Delivery final : public corvel_async::FlowReceiver {
 public:
  Delivery(corvel_async::DirectFlow& flow, tunnel_protocol::PacketSink& sink, std::uint64_t& count)
      : flow_(flow), sink_(sink), count_(count) {
    flow_.deliver_to(this);
  }
  Delivery(const Delivery&) = delete;
  ~Delivery() { flow_.deliver_to(nullptr); }

  void on_datagram(octets::WritableBytes packet) override {
    ++count_;
    sink_.deliver(packet);
  }
  void on_batch_end() override { sink_.end_batch(); }

 private:
  corvel_async::DirectFlow& flow_;
  tunnel_protocol::PacketSink& sink_;
  std::uint64_t& count_;
};

}  // namespace

ConnectionShutdownGuard::~ConnectionShutdownGuard() {
  if (connection_ && !connection_->controller().close_connection({})) {
    LOG_WARN("Failed to send a shutdown command on drop; tasks may run until completion")
        .with("err", CommandFailure::not_sent);
  }
}

MasqueTunnel::MasqueTunnel(QuicEdgeConnection connection, MasqueEdgeConnection accepted,
                           const edge_dialer::TunnelConnectionSettings& settings)
    : accepted_(std::move(accepted)),
      connection_(std::move(connection)),
      flow_(accepted_.socket->direct()),
      usage_(settings.tunnel_usage),
      stats_task_(async::spawn("tunnel_stats_reporting_task",
                               run_tunnel_stats_reporting({.controller = controller(),
                                                           .scid = connection_.scid(),
                                                           .packets = &packets_,
                                                           .frequent = frequent_stats_.subscribe(),
                                                           .publish = settings.on_masque_stats}))) {
}

// ---- Packets ----

auto MasqueTunnel::encapsulate(std::span<const std::uint8_t> packet) -> Result<Encapsulated> {
  flow_.send(packet);
  last_size_ = packet.size();
  ++packets_.sent;
  return Encapsulated::taken;
}

async::Task<Result<>> MasqueTunnel::flush() {
  if (co_await flow_.flush()) co_return {};
  error::IoError cause(error::IoKind::other, corvel_async::BodyWriteError::NoStreamState);
  co_return std::unexpected(
      Failure{Failure::SocketSend, tunnel_protocol::SocketSendFailContext{cause, {}, last_size_}});
}

async::Task<Failure> MasqueTunnel::receive(tunnel_protocol::PacketSink* sink) {
  Delivery delivery(flow_, *sink, packets_.received);
  // From now on the socket has only what came earlier, and the end.
  http3::DatagramBatch early;
  while (true) {
    auto received = co_await accepted_.socket->receive(early);
    if (!received && received.error().kind() == error::IoKind::broken_pipe) {
      // The receiving task may wake before the proxy task, and must not ask for a reconnect then.
      if (connection_.guard->quic().report.read(is_vnet_rejection))
        co_return Failure{Failure::VnetRejected};
      co_return Failure{Failure::SocketRecv, received.error()};
    }
    for (std::size_t i = 0; i < early.size(); ++i) delivery.on_datagram(early[i]);
    delivery.on_batch_end();
  }
}

// ---- Statistics ----

async::Task<Result<vayl_stats::TunnelConnectionStats>> MasqueTunnel::stats() {
  auto socket = CO_TRY(co_await get_socket_stats(controller()));
  LOG_TRACE("QUIC Path Stats").with("data", socket);
  auto stats = connection_stats_of(socket);
  stats.time_since_handshake = async::now() - connected_at_;
  stats.tls_info = connection_.tls_info;
  co_return stats;
}

async::Task<std::optional<std::size_t>> MasqueTunnel::pmtu() { return get_pmtu(controller()); }

void MasqueTunnel::switch_frequent_stats(bool on) {
  if (!stats_task_.ended()) return frequent_stats_.send(on);
  LOG_ERROR("Couldn't {} frequent connection stats, channel closed", on ? "enable" : "disable");
}

// ---- Its log ----

auto MasqueTunnel::enable_connection_logging(std::string directory) -> async::Task<LogState> {
  if (connection_.log.state() == LogState::Enabled) {
    LOG_DEBUG("Already logging connection");
    co_return LogState::Enabled;
  }
  enable_frequent_connection_stats();
  co_return co_await connection_.log.enable(controller(), std::move(directory));
}

auto MasqueTunnel::disable_connection_logging() -> async::Task<LogState> {
  if (connection_.log.state() == LogState::Disabled) {
    LOG_DEBUG("Not logging connection");
    co_return LogState::Disabled;
  }
  disable_frequent_connection_stats();
  co_return co_await connection_.log.disable(controller());
}

async::Task<bool> MasqueTunnel::flush_connection_logging() {
  return connection_.log.flush(connection_.scid());
}

std::optional<http3::SendRequest> MasqueTunnel::request_sender() const {
  if (usage_ != edge_dialer::TunnelUsage::L4Proxy) return std::nullopt;
  return connection_.guard->sender();
}

}  // namespace h3_tun
