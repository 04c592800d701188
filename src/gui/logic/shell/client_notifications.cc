#include "shell/client_notifications.h"

namespace shell {

ClientNotifications::ClientNotifications(const ipc_manager::IpcManager& manager, host::Host& host)
    : launcher_(host.opener),
      updates_(manager.updates().follow([this, &host](const vayl_ipc::TransientUpdate& update) {
        const auto* told = std::get_if<vayl_ipc::update::ClientNotification>(&update);
        if (!told) return;
        host::Notification notification{told->title, told->msg, {}};
        if (!told->support_url.empty())
          notification.on_activated = [this, url = told->support_url] { open_support(url); };
        host.notifications.show(std::move(notification));
      })) {}

void ClientNotifications::open_support(std::string url) {
  opening_ = async::spawn_local("support page", launcher_.launch_support(std::move(url)));
}

}  // namespace shell
