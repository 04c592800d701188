#pragma once

#include "actor_configuration/state.h"
#include "async/select.h"

namespace actor_configuration {

class KeyRotation;

// Keeps the edge reachable over WireGuard when the clock was ahead and has been set right.
//
// The edge refuses a handshake whose time is not later than the last one with the same key. Within
// a process glissade/initiation_times.h sees to that. This class takes the times across restarts:
// it looks at the clock each minute, because the packet-tunnel extension shakes hands by it too,
// and stores the time every few minutes. A key whose times are far ahead of the clock is replaced.
class HandshakeTimes {
 public:
  HandshakeTimes(State& state, KeyRotation& rotation) : state_(state), rotation_(rotation) {}

  // To be called before the first tunnel begins.
  Task<> load();
  // To be called when the daemon ends.
  Task<> store();

  // The event that the run loop waits for: the clock has to be looked at.
  auto next() {
    return async::on(async::Sleep(next_look_), [this] { return look(); });
  }

 private:
  Task<> look();

  State& state_;
  KeyRotation& rotation_;
  async::Instant next_look_{};
  async::Instant next_rotation_{};
  registration::TunnelClientPublicKey stored_key_;
  timing::WallTime stored_time_;
};

}  // namespace actor_configuration
