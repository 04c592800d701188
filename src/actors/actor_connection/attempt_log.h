#pragma once

#include "async/time.h"
#include "events/repetition.h"

namespace actor_connection {

// Logs the first attempts to connect in full, and those that repeat their failures in a line each.
//
// An edge that is overloaded may take each connection and soon hang up. After three of these, a
// connection has to last for a minute before the next attempts are logged in full again.
//
// For the run loop only.
class AttemptLog {
 public:
  // To be called before work for an attempt. While attempts only repeat their failure, the log
  // leaves out what the rest of the block and the tasks started there have to say.
  async::InheritedScope enter() const { return attempts_.enter(); }

  // Has the next attempts logged in full: somebody has asked for them, or the network is another.
  void begin_anew() { attempts_.begin_anew(); }
  void on_failure(std::string how) { attempts_.on_failure(std::move(how)); }

  void on_connected();
  void on_broken(std::string how);
  // To be called now and then while a connection runs.
  void on_still_connected();
  async::Duration time_connected() const { return async::now() - connected_at_; }

 private:
  static constexpr std::chrono::minutes least_life{1};
  static constexpr int most_short_lives = 3;

  events::Repetition attempts_{"Connecting"};
  async::Instant connected_at_{};
  int short_lives_ = 0;  // connections in a row that have soon failed
};

}  // namespace actor_connection
