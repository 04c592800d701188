#pragma once

#include "async/spawn.h"
#include "async/time.h"
#include "settings/receivers.h"

namespace actor_connection {

// Has the daemon carry the tunnel while the packet-tunnel extension should, and cannot start. It
// may wait for an approval, and device management can send that only over the network.
//
// The extension is tried every five minutes beside the running tunnel, which it replaces only once
// it has started. If it does not connect then either, the next try takes twice as long, up to six
// hours. For the run loop only.
class DaemonStandIn {
 public:
  explicit DaemonStandIn(settings::SharedConfiguration asked) : asked_(std::move(asked)) {}

  // Each returns the settings that are in force from then on. Those that need no extension, or no
  // connection, end it.
  settings::SharedConfiguration follow(settings::SharedConfiguration asked);
  settings::SharedConfiguration begin_after_failure();
  settings::SharedConfiguration begin_before_change();  // tries the extension at once
  settings::SharedConfiguration end();

  // Tries the extension now if the daemon stands in for it.
  void hasten();
  async::Sleep next_try() const { return async::sleep_until(try_ ? async::never : next_try_); }
  void try_extension();
  bool is_trying() const { return bool(try_); }
  auto tried() { return try_.wait(); }
  // Returns whether the extension has started, and can take over.
  bool finish(const std::expected<bool, async::TaskFailure>& has_started);
  void on_connected_by_extension() { pause_ = shortest_pause; }

 private:
  static constexpr std::chrono::minutes shortest_pause{5};

  bool is_on() const { return next_try_ != async::never; }
  settings::SharedConfiguration begin(async::Duration first_try);

  settings::SharedConfiguration asked_;
  async::Duration pause_ = shortest_pause;
  async::Instant next_try_ = async::never;  // while it is off
  async::TaskHandle<bool> try_;
};

}  // namespace actor_connection
