#pragma once

#include <functional>
#include <memory>

#include "tunnel_loop/loop_connection.h"
#include "vayl_edge/driver_task.h"
#include "vayl_edge/happy_eyeballs.h"
#include "vayl_edge/pmtu_stats.h"

namespace vayl_edge {

// The parameters for making a connection, and for replacing it when it has failed.
struct ConnectionParameters {
  std::shared_ptr<const edge_dialer::EdgeTunnelRegistration> registration;
  edge_dialer::TunnelConnectionSettings settings;
  // Raised whenever traffic may take another way than before.
  std::shared_ptr<async::Notify> connection_changed = std::make_shared<async::Notify>();
  // Told the local address after each reconnect. May be empty.
  std::function<error::IoResult<>(const ip::SocketAddress&)> update_source_address;
};

// A connection to one address of the edge. When the inner connection fails after it has lasted,
// another to the same address takes its place, and the device, the routes and the user notice
// nothing. It stays on the tunnel's thread, and ends there too.
class TunnelConnection final : public tunnel_loop::LoopConnection {
 public:
  using Made = tunnel_protocol::Result<std::unique_ptr<TunnelConnection>>;

  // `winner` has been upgraded.
  static async::Task<Made> finish(Winner winner, ConnectionParameters parameters);
  ~TunnelConnection() override;

  const edge_dialer::Dialer& dialer() const { return dialer_; }
  const ip::SocketAddress& peer_address() const { return peer_address_; }

  tunnel_protocol::TunnelProtocol& protocol() override { return *inner_->protocol; }

  async::Task<> driver_finished() override { return inner_->driver.finished(); }
  async::Task<tunnel_protocol::Result<>> maybe_reconnect_inner(
      std::optional<TunnelConnectionError> error) override;
  std::uint64_t inner_reconnect_count() const override { return inner_reconnect_count_; }

  bool discovers_path_mtu() const override;
  bool accepts_low_ipv6_path_mtu() const override;
  void record_mtu_change(std::uint16_t from, std::uint16_t to) override;

  void set_connection_log_state(tunnel_protocol::ConnectionLogState state) override {
    parameters_.settings.qlog = state;
  }

 private:
  // The protocol goes first, so that it can close the connection while its driver is there.
  struct Inner {
    explicit Inner(edge_dialer::FinishedConnection finished)
        : driver(std::move(finished.driver)), protocol(std::move(finished.protocol)) {}
    ConnectionDriverTask driver;
    std::unique_ptr<tunnel_protocol::TunnelProtocol> protocol;
  };

  TunnelConnection(const Winner& winner, ConnectionParameters parameters,
                   std::unique_ptr<Inner> inner);

  TunnelConnectionError choose_error(std::optional<TunnelConnectionError> seen);
  bool may_reconnect(const TunnelConnectionError& error) const;
  async::Task<tunnel_protocol::Result<std::unique_ptr<Inner>>> connect_again();
  bool is_at_same_metal(const Inner& next, const TunnelConnectionError& error) const;
  void install(std::unique_ptr<Inner> inner);
  tunnel_protocol::Result<> report_source_address();
  void report_connection_lifetime_stats();
  void refresh_cached_id() const;

  const edge_dialer::Dialer& dialer_;
  const ip::SocketAddress peer_address_;
  ConnectionParameters parameters_;
  std::uint64_t inner_reconnect_count_ = 0;
  std::optional<async::Instant> connection_start_;  // of the inner one, until that is reported
  std::optional<PmtuInnerConnectionStats> pmtu_stats_;
  std::unique_ptr<Inner> inner_;
};

}  // namespace vayl_edge
