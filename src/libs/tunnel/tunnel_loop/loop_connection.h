#pragma once

#include "tunnel_protocol/tunnel_protocol.h"

namespace tunnel_loop {

// The connection to the edge as the loop sees it: a protocol that can be replaced in place.
class LoopConnection {
 public:
  using TunnelConnectionError = tunnel_protocol::TunnelConnectionError;

  virtual ~LoopConnection() = default;

  virtual tunnel_protocol::TunnelProtocol& protocol() = 0;  // until the next reconnect

  // Completes when the task that drives the protocol has ended. May be dropped at any time.
  virtual async::Task<> driver_finished() = 0;
  // Called after a failure to receive, or without an error after driver_finished(). Nothing else
  // uses the connection then. If this fails, the loop ends.
  virtual async::Task<tunnel_protocol::Result<>> maybe_reconnect_inner(
      std::optional<TunnelConnectionError> error) = 0;
  virtual std::uint64_t inner_reconnect_count() const = 0;

  virtual bool discovers_path_mtu() const { return false; }
  // Whether an IPv6 path that is too small for a full-size tunnel is kept all the same.
  virtual bool accepts_low_ipv6_path_mtu() const { return false; }
  virtual void record_mtu_change([[maybe_unused]] std::uint16_t from,
                                 [[maybe_unused]] std::uint16_t to) {}

  // Has the next protocol log in the same way as this one.
  virtual void set_connection_log_state(tunnel_protocol::ConnectionLogState) {}
};

}  // namespace tunnel_loop
