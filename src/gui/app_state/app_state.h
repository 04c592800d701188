// All that the app knows and does, without its windows. README.md shows how views use it.

#pragma once

#include "home/tunnel_connection_logic.h"
#include "host/host.h"
#include "ipc_manager/ipc_manager.h"
#include "repositories/repositories.h"
#include "sign_in/registration_logic.h"

namespace app_state {

// Lives on the thread of the user interface, in an async::LocalThread.
struct AppState {
  // Begins to connect to the daemon. Both outlive it.
  AppState(ipc_manager::DaemonLink& link, host::Host& host);
  AppState(const AppState&) = delete;

  host::Host& host;
  ipc_manager::IpcManager manager;
  repositories::Repositories repositories{manager};
  home::TunnelConnectionLogic tunnel{manager};
  sign_in::RegistrationLogic registration{manager.calls(), repositories};

 private:
  async::TaskHandle<> starting_;
};

}  // namespace app_state
