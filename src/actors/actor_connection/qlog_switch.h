#pragma once

#include "actor_connection/controller.h"
#include "settings/future_system_time.h"

namespace actor_connection {

// Has the running connection write its event log (qlog) until the time that a setting names. A
// connection that is starting takes the setting from its order, and learns of changes when it has
// started.
//
// For the run loop only.
class QlogSwitch {
 public:
  // `controller` has the connection, and outlives the switch.
  QlogSwitch(const VaylConnectionController& controller, settings::FutureSystemTime setting)
      : controller_(controller), until_(setting.end_time()) {}

  async::Task<> follow(settings::FutureSystemTime setting);
  async::Task<> on_connected();

  async::Sleep next_check() const;
  async::Task<> end_if_time_is_up();

 private:
  async::Task<> apply(bool desired) const;

  const VaylConnectionController& controller_;
  std::optional<timing::WallTime> until_;  // none: the log is off
  std::optional<bool> pending_;            // whether to log, if that has changed during a start
};

}  // namespace actor_connection
