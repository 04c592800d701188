#pragma once

#include "actor_debugging/log_filter.h"
#include "actor_debugging/packet_captures.h"
#include "actor_debugging/timed_log.h"
#include "async/spawn.h"

namespace actor_debugging {

// A session of extra logging. It remembers what it has switched on and the state before, so its end
// does not switch off anything that the user had wanted anyway.
class ExtraLogging {
 public:
  static constexpr async::Duration length = std::chrono::seconds(600);

  // The filter and the captures outlive it.
  ExtraLogging(settings_manager::VaylSettingsManager settings, LogFilter* filter,
               PacketCaptures* captures);

  // start() and stop() return whether all parts have worked.
  async::Task<bool> start(users::UserId user, bool changes_filter, async::Task<> probes);
  async::Task<bool> stop();

  bool changes_filter() const { return changes_filter_; }
  async::Instant end() const { return end_; }

 private:
  settings_manager::VaylSettingsManager settings_;
  LogFilter& filter_;
  PacketCaptures& captures_;

  const async::Instant end_ = async::after(length);
  TimedLog connection_log_;
  TimedLog dns_log_;
  bool changes_filter_ = false;
  std::string filter_before_;
  std::optional<std::pair<users::UserId, int>> capture_;  // whose it is, and its number
  async::TaskHandle<> probes_;
};

}  // namespace actor_debugging
