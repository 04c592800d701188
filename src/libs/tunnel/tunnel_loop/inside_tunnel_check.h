// Whether traffic still reaches the edge after the connection has changed.

#pragma once

#include <functional>
#include <memory>

#include "async/notify.h"
#include "async/spawn.h"
#include "edge/location.h"
#include "tunnel_protocol/errors.h"

namespace tunnel_loop {

// The result of requesting the edge's trace page through the tunnel.
struct TraceFailure {
  bool was_answered = false;  // with something that is no trace; the tunnel works all the same
  std::string text;
};
using TraceOutcome = std::expected<edge::TraceResult, TraceFailure>;

struct InsideTunnelCheckConfig {
  std::function<async::Task<TraceOutcome>(std::vector<ip::Address> check_addrs)> check;
  std::shared_ptr<async::Notify> connection_changed = std::make_shared<async::Notify>();

  // Fails with InsideTunnelCheckFailed, also when it takes too long.
  async::TaskHandle<tunnel_protocol::Result<>> spawn_check(
      std::vector<ip::Address> check_addrs) const;
};

}  // namespace tunnel_loop
