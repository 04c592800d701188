#pragma once

#include "capsule/datagram_socket.h"
#include "edge_dialer/idle_timeout.h"
#include "h2_tun/edge_connection.h"

namespace h2_tun {

// The values in the edge's response to the CONNECT request.
struct H2CapsuleEdgeConnection {
  std::unique_ptr<async::ByteStream> stream;
  std::optional<edge::MetalInfo> metal_info;
  edge_dialer::ArmedTimeoutGuard idle_timeout;
};

// An established tunnel over HTTP/2, on the tunnel's thread. It has no connection log and knows no
// path MTU; its round trip and its loss are those that the system tells of the TCP connection.
class H2Tunnel final : public tunnel_protocol::TunnelProtocol {
 public:
  static constexpr std::string_view protocol_name = "H2";

  H2Tunnel(std::unique_ptr<H2EdgeConnection> connection, H2CapsuleEdgeConnection accepted);

  bool has_room() override { return is_dropping_ || socket_.has_room(); }
  tunnel_protocol::Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) override;
  async::Task<tunnel_protocol::Result<>> flush() override;
  async::Task<tunnel_protocol::TunnelConnectionError> receive(
      tunnel_protocol::PacketSink* sink) override;

  std::string_view name() const override { return protocol_name; }
  tunnel_protocol::Result<ip::SocketAddress> local_address() override {
    return connection_->tcp_local_addr;
  }
  std::optional<edge::MetalInfo> metal_info() const override { return metal_info_; }
  async::Task<tunnel_protocol::Result<vayl_stats::TunnelConnectionStats>> stats() override;

  async::Task<tunnel_protocol::ConnectionLogState> enable_connection_logging(std::string) override {
    co_return tunnel_protocol::ConnectionLogState::Disabled;
  }

 private:
  void update_tcp_stats();
  async::Task<> run_tunnel_stats_reporting();

  std::unique_ptr<H2EdgeConnection> connection_;
  std::optional<edge::MetalInfo> metal_info_;
  edge_dialer::ArmedTimeoutGuard idle_timeout_;
  capsule::DatagramCapsuleSocket socket_;
  const async::Instant connected_at_ = async::now();
  std::size_t last_size_ = 0;
  bool is_dropping_ = false;  // until the socket has room again
  int extra_packets_ = 0;     // taken since it last had room
  vayl_stats::TunnelConnectionStats stats_;
  async::TaskHandle<> stats_task_;
};

}  // namespace h2_tun
