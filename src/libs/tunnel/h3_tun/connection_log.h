#pragma once

#include "corvel_async/h3_controller.h"
#include "edge_dialer/connection_settings.h"
#include "qlog_sink/collector.h"

namespace h3_tun {

// Where the trace of one connection goes:
//
//   state     to                                          ends by
//   Enabled   a file, "<scid>.sqlog"                      disable(), or its largest size
//   Disabled  the always-on buffer, if the settings ask   enable(), leaving a final snapshot
//
// Failures are logged, and leave the state as it was.
class ConnectionLog {
 public:
  using State = tunnel_protocol::ConnectionLogState;

  explicit ConnectionLog(const edge_dialer::TunnelConnectionSettings& settings);

  State state() const { return state_; }
  // Set while the trace is written there.
  std::optional<qlog_sink::QlogCollectorHandle> always_on() const {
    return state_ == State::Disabled ? collector_ : std::nullopt;
  }

  // enable() and disable() return the resulting state.
  async::Task<State> enable(corvel_async::H3Controller controller, std::string directory);
  async::Task<State> disable(corvel_async::H3Controller controller);
  // Writes a snapshot of the always-on buffer. True also when there is none.
  async::Task<bool> flush(std::string scid) const;

 private:
  State state_;
  // The same for the connection's life: each buffer has the directory of the one before, and so
  // must not begin before that is finished.
  std::optional<qlog_sink::QlogCollectorHandle> collector_;
};

}  // namespace h3_tun
