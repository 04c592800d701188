// How far the daemon has come with connecting, in percent, as the animation shows it.

#pragma once

#include <set>
#include <string>

#include "home/tunnel_connection_logic.h"

namespace home {

// Each stage of an attempt adds its share, once, up to 95; the last 5 come with the connection. The
// shown value eases towards that.
class ConnectionProgress {
 public:
  explicit ConnectionProgress(const TunnelConnectionLogic& tunnel);

  const state::State<double>& displayed() const { return displayed_; }

 private:
  void on_state(const TunnelConnectionState& state);
  void on_stage(const daemon_status::ConnectionStage& stage);
  void reset();
  async::Task<> ease();

  state::State<double> displayed_;
  double target_ = 0;
  std::set<std::string> seen_stages_;
  bool is_new_attempt_ = false;  // the next stage begins one
  state::Following tunnel_;
  async::TaskHandle<> easing_;
};

}  // namespace home
