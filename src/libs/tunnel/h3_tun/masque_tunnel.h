#pragma once

#include "async/spawn.h"
#include "h3_tun/connection_log.h"
#include "h3_tun/tunnel_stats.h"
#include "http3/client.h"

namespace h3_tun {

// Closes the connection when it goes, with the application's code 0.
class ConnectionShutdownGuard {
 public:
  explicit ConnectionShutdownGuard(http3::Connection connection)
      : connection_(std::make_unique<http3::Connection>(std::move(connection))) {}
  ConnectionShutdownGuard(ConnectionShutdownGuard&&) noexcept = default;
  ~ConnectionShutdownGuard();

  const http3::Connection* operator->() const { return connection_.get(); }

 private:
  std::unique_ptr<http3::Connection> connection_;
};

// The results of the handshake.
struct QuicEdgeConnection {
  ConnectionShutdownGuard guard;
  std::optional<vayl_stats::TlsInfo> tls_info;
  ConnectionLog log;

  std::string scid() const { return guard->quic().scid.to_text(); }
};

// The values in the edge's response to the CONNECT request.
struct MasqueEdgeConnection {
  std::unique_ptr<http3::DatagramSocket> socket;
  std::optional<edge::MetalInfo> metal_info;
  edge_dialer::ArmedTimeoutGuard idle_timeout;
};

// An established tunnel over HTTP/3. Packets go straight into the QUIC connection, and its task
// hands those that arrive straight to the sink, so the three must share one thread. A connection of
// the local proxy, which carries no packets, may run anywhere.
class MasqueTunnel final : public tunnel_protocol::TunnelProtocol {
 public:
  using LogState = tunnel_protocol::ConnectionLogState;
  static constexpr std::string_view protocol_name = "masque";

  // Starts the exchange of statistics.
  MasqueTunnel(QuicEdgeConnection connection, MasqueEdgeConnection accepted,
               const edge_dialer::TunnelConnectionSettings& settings);

  bool has_room() override { return flow_.has_room(); }
  tunnel_protocol::Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) override;
  async::Task<tunnel_protocol::Result<>> flush() override;
  async::Task<tunnel_protocol::TunnelConnectionError> receive(
      tunnel_protocol::PacketSink* sink) override;

  std::string_view name() const override { return protocol_name; }
  tunnel_protocol::Result<ip::SocketAddress> local_address() override {
    return connection_.guard->quic().local_addr;
  }
  std::optional<edge::MetalInfo> metal_info() const override { return accepted_.metal_info; }
  std::optional<std::string> connection_id() const override { return connection_.scid(); }
  async::Task<tunnel_protocol::Result<vayl_stats::TunnelConnectionStats>> stats() override;
  async::Task<std::optional<std::size_t>> pmtu() override;

  async::Task<LogState> enable_connection_logging(std::string directory) override;
  async::Task<LogState> disable_connection_logging() override;
  async::Task<bool> flush_connection_logging() override;
  void enable_frequent_connection_stats() override { switch_frequent_stats(true); }
  void disable_frequent_connection_stats() override { switch_frequent_stats(false); }

  // Only of a connection that was made for the local proxy.
  std::optional<http3::SendRequest> request_sender() const;

 private:
  const corvel_async::H3Controller& controller() const { return connection_.guard->controller(); }
  void switch_frequent_stats(bool on);

  MasqueEdgeConnection accepted_;
  QuicEdgeConnection connection_;  // goes first: the edge hears only of the connection's end
  corvel_async::DirectFlow flow_;
  const edge_dialer::TunnelUsage usage_;
  const async::Instant connected_at_ = async::now();
  std::size_t last_size_ = 0;
  MasqueTunnelPacketStats packets_;
  async::WatchSender<bool> frequent_stats_{false};
  async::TaskHandle<> stats_task_;
};

}  // namespace h3_tun
