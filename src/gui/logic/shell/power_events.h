#pragma once

#include "host/host.h"
#include "ipc_manager/ipc_manager.h"

namespace shell {

// Spares the app the daemon's broadcasts while the computer sleeps. When it wakes, the app asks for
// what it has missed.
class PowerEvents {
 public:
  // The arguments must outlive this object.
  PowerEvents(ipc_manager::IpcManager& manager, const state::Events<host::PowerEvent>& events);

 private:
  async::Task<> go_to_sleep();
  async::Task<> wake_up();

  ipc_manager::IpcManager& manager_;
  state::Following events_;
  async::TaskHandle<> work_;
};

}  // namespace shell
