#pragma once

#include <functional>
#include <optional>
#include <string>

#include "ipc_manager/ipc_manager.h"

namespace shell {

// Relaunches the app after an update has replaced its files. Otherwise the old program would run
// until the user logs out, with a daemon of another version. Waits until nobody types, and until
// what is under way has ended, but no more than an hour for the latter: a sign-in page may stay
// open for days.
class Renewal {
 public:
  struct App {
    // Returns the version that the bundle states now, which differs from the running program's
    // after an update. Nothing if it cannot be read.
    std::function<std::optional<std::string>()> installed_version;
    std::function<bool()> is_in_use;  // somebody works in its window
    std::function<bool()> is_busy;    // something is under way that the relaunch would end
    std::function<void()> relaunch;
  };

  // The manager must outlive this object.
  Renewal(const ipc_manager::IpcManager& manager, App app);

 private:
  void on_connection();
  bool is_replaced() const;
  bool may_relaunch();
  async::Task<> relaunch_when_unused();

  const ipc_manager::IpcManager& manager_;
  const App app_;
  const std::optional<std::string> own_version_;
  state::Following connections_;
  async::Instant busy_since_;  // while the relaunch waits
  async::TaskHandle<> waiting_;
};

}  // namespace shell
