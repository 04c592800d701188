#pragma once

#include "host/url_launcher.h"
#include "ipc_manager/ipc_manager.h"

namespace shell {

// Shows what a rule of the organisation's gateway has to say, with a link to its support; and tells
// a user whose virtual network was withdrawn why servers are out of reach.
class ClientNotifications {
 public:
  // The arguments must outlive this object.
  ClientNotifications(const ipc_manager::IpcManager& manager, host::Host& host);

 private:
  void on_update(const vayl_ipc::TransientUpdate& update);
  void open_support(std::string url);

  host::Host& host_;
  host::UrlLauncher launcher_;
  state::Following updates_;
  async::TaskHandle<bool> opening_;
};

}  // namespace shell
