// The system's notifications, for one task each to wait for. A next() that is dropped while it
// waits has taken nothing.

#pragma once

#include <deque>
#include <vector>

#include "async/descriptor.h"
#include "async/task.h"
#include "config_store/watch.h"
#include "machine/power.h"
#include "power/watch.h"
#include "routing/routes.h"

namespace network_info {

// Notifies that the configuration or the reachability of the network may have changed.
class ChangeNotifier {
 public:
  static platform::Result<ChangeNotifier> create();

  // An error ends the notifications.
  async::Task<platform::Result<>> next();

 private:
  explicit ChangeNotifier(config_store::Watch watch);

  config_store::Watch watch_;
  async::Descriptor readable_;
};

// Reports changes of routes, addresses and links.
class RouteMonitor {
 public:
  static platform::Result<RouteMonitor> create();

  // A burst of changes is one batch, which is never empty. Fails only when the monitor can no
  // longer be opened again.
  async::Task<platform::Result<std::vector<routing::Change>>> next();

 private:
  explicit RouteMonitor(routing::ChangeWatch watch);

  routing::ChangeWatch watch_;
  async::Descriptor readable_;
};

// Notifies of sleep and wake. The system does not wait for the listener.
class PowerNotifier {
 public:
  static platform::Result<PowerNotifier> create();

  // Never completes once the notifications have ended.
  async::Task<machine::PowerStatus> next();

 private:
  explicit PowerNotifier(power::Watch watch);

  power::Watch watch_;
  async::Descriptor readable_;
  std::deque<power::Event> unread_;
  bool ended_ = false;
};

}  // namespace network_info
