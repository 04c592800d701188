/*
 * Switches the event log of a connection as the setting changes or its time runs out. A change
 * goes to a connected connection at once; during a start it waits in `pending_` until
 * on_connected(). The caller sleeps for next_check() and then calls end_if_time_is_up(), again and
 * again.
 */
#include "actor_connection/qlog_switch.h"

#include <algorithm>

#include "events/log.h"

namespace actor_connection {

using async::Task;
using namespace std::chrono_literals;

Task<> QlogSwitch::follow(settings::FutureSystemTime setting) {
  until_ = setting.end_time();
  pending_.reset();
  if (controller_.connected()) {
    co_await apply(until_.has_value());
  } else if (controller_.has_connection()) {
    pending_ = until_.has_value();
  }
}

Task<> QlogSwitch::on_connected() {
  if (auto desired = std::exchange(pending_, std::nullopt)) co_await apply(*desired);
}

// The calendar's clock can be set, and goes on while the system sleeps, so it is read each minute.
async::Sleep QlogSwitch::next_check() const {
  if (!until_) return async::sleep_until(async::never);
  // With 30s left this sleeps 30.001s, with an hour left one minute, and after the end 1ms.
  return async::sleep(std::clamp<async::Duration>(*until_ - async::wall_now() + 1ms, 1ms, 1min));
}

Task<> QlogSwitch::end_if_time_is_up() {
  // Following an empty setting also clears `until_`, so the log is switched off once and
  // next_check() then sleeps for ever.
  if (!settings::FutureSystemTime{until_}.enabled()) co_await follow({});
}

Task<> QlogSwitch::apply(bool desired) const {
  using enum tunnel_protocol::ConnectionLogState;
  const auto wanted = desired ? Enabled : Disabled;
  auto end_state = co_await controller_.connected()->set_connection_log(wanted);
  if (end_state == wanted) co_return;
  LOG_WARN("Couldn't set qlog on settings change")
      .with("end_state", !end_state             ? "None"
                         : end_state == Enabled ? "Enabled"
                                                : "Disabled")
      .with("desired", desired);
}

}  // namespace actor_connection
