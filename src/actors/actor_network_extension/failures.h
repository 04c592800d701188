#pragma once

#include "async/time.h"

namespace actor_network_extension {

// Tells an extension that crashes, hangs or cannot set up its tunnel soon after each of its starts
// from one that somebody has ended once. The former must not keep the Mac offline: its next start
// is failed at once, upon which the daemon carries the tunnel. For one task at a time.
class Failures {
 public:
  void add() {
    count_ = is_recent() ? count_ + 1 : 1;
    last_ = async::now();
  }
  bool are_too_many() const { return count_ >= 3 && is_recent(); }
  void forget() { count_ = 0; }

 private:
  // A hang is noticed after half a minute, and the next extension takes some time to connect.
  static constexpr std::chrono::minutes longest_life{2};

  bool is_recent() const { return async::now() < last_ + longest_life; }

  async::Instant last_{};
  int count_ = 0;
};

}  // namespace actor_network_extension
