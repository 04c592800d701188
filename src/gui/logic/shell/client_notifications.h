#pragma once

#include "host/url_launcher.h"
#include "ipc_manager/ipc_manager.h"

namespace shell {

// Shows what a rule of the organisation's gateway has to say, with a link to its support.
class ClientNotifications {
 public:
  // Both outlive it.
  ClientNotifications(const ipc_manager::IpcManager& manager, host::Host& host);

 private:
  void open_support(std::string url);

  host::UrlLauncher launcher_;
  state::Following updates_;
  async::TaskHandle<bool> opening_;
};

}  // namespace shell
