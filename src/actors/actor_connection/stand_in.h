#pragma once

#include "async/spawn.h"
#include "async/time.h"
#include "daemon_status/connection_failure.h"
#include "settings/receivers.h"

namespace actor_connection {

// Has the daemon carry the tunnel while the packet-tunnel extension should, and cannot start. It
// may wait for an approval, and device management can send that only over the network.
//
// The extension is tried every five minutes beside the running tunnel, which it replaces only once
// it has started. If it does not connect then either, or soon crashes, the next try comes after
// twice that time, up to six hours. Each such try takes the network away from everybody for a
// while, so nobody can bring it forward, not even by switching off and on.
//
// Users approve one thing after the other. Somebody who asks for a connection when the extension
// needs something else than it has last told must learn of that: it then takes the tunnel's place
// all the same, and its start fails with the new need. For the run loop only.
class DaemonStandIn {
 public:
  explicit DaemonStandIn(settings::SharedConfiguration asked) : asked_(std::move(asked)) {}

  // Each returns the settings that are in force from then on. Settings that need no extension, or
  // no connection, end the stand-in.
  settings::SharedConfiguration follow(settings::SharedConfiguration asked);
  settings::SharedConfiguration begin_after_failure(
      const daemon_status::ConnectionStartupFailure& failure);
  settings::SharedConfiguration begin_before_change();  // tries the extension at once
  settings::SharedConfiguration end();

  // Called when somebody asks for a connection, and so may have approved the extension: tries it
  // now if the daemon stands in for it. If it still cannot start, the daemon's tunnel stays.
  void hasten();
  async::Sleep next_try() const { return async::sleep_until(try_ ? async::never : next_try_); }
  void try_extension();
  bool is_trying() const { return bool(try_); }
  auto tried() { return try_.wait(); }
  // Returns whether the extension is to take over.
  bool finish(const std::expected<bool, async::TaskFailure>& has_started);
  // Makes the pauses short again, but only after some minutes: an extension that connects may still
  // crash soon, again and again.
  void on_carried_by_extension(async::Duration since) {
    if (since >= shortest_pause) pause_ = shortest_pause;
  }

 private:
  static constexpr std::chrono::minutes shortest_pause{5};

  bool is_on() const { return next_try_ != async::never; }
  settings::SharedConfiguration begin(async::Duration first_try);

  settings::SharedConfiguration asked_;
  async::Duration pause_ = shortest_pause;
  async::Instant next_try_ = async::never;  // while it is off
  async::Instant earliest_try_{};           // of an extension that has crashed or hung
  async::TaskHandle<bool> try_;
  std::optional<daemon_status::PacketTunnelSetup> told_need_;
  bool is_asked_ = false;  // somebody has asked for a connection since the last try
};

}  // namespace actor_connection
