// For tests and measurements: a connection that is never made anew.

#pragma once

#include <memory>

#include "tunnel_loop/loop_connection.h"

namespace tunnel_loop {

class FixedConnection : public LoopConnection {
 public:
  explicit FixedConnection(std::unique_ptr<tunnel_protocol::TunnelProtocol> protocol)
      : protocol_(std::move(protocol)) {}

  tunnel_protocol::TunnelProtocol& protocol() override { return *protocol_; }
  // Does not complete, so a loop that selects on it ends through one of its other tasks.
  async::Task<> driver_finished() override { co_await async::sleep_until(async::never); }
  async::Task<tunnel_protocol::Result<>> maybe_reconnect_inner(
      std::optional<TunnelConnectionError> error) override {
    // Hands back the error it was given, so the loop ends with the original failure. Without one,
    // the result is ConnectionDriverStopped.
    co_return std::unexpected(
        error.value_or(TunnelConnectionError{TunnelConnectionError::ConnectionDriverStopped}));
  }
  std::uint64_t inner_reconnect_count() const override { return 0; }

 private:
  std::unique_ptr<tunnel_protocol::TunnelProtocol> protocol_;
};

}  // namespace tunnel_loop
