/*
 * Turns two kinds of the daemon's updates into desktop notifications and ignores the rest;
 * activating one brings up the window or opens a support address.
 */
#include "shell/client_notifications.h"

#include "texts/localizations.h"

namespace shell {

namespace update = vayl_ipc::update;

ClientNotifications::ClientNotifications(const ipc_manager::IpcManager& manager, host::Host& host)
    : host_(host),
      launcher_(host.opener),
      updates_(manager.updates().follow([this](const auto& told) { on_update(told); })) {}

void ClientNotifications::on_update(const vayl_ipc::TransientUpdate& told) {
  if (std::holds_alternative<update::SelectedVirtualNetworkRemoved>(told)) {
    const auto& t = texts::current();
    host_.notifications.show({t.virtualNetworkUnavailable(),
                              t.selectedVirtualNetworkNoLongerAvailable(),
                              [this] { host_.window.show(/*to_front=*/true); }});
  } else if (const auto* notice = std::get_if<update::ClientNotification>(&told)) {
    host::Notification notification{notice->title, notice->msg, {}};
    // Without an address, activating the notification has no effect here. The address is copied,
    // since the user may act long after `told` is gone.
    if (!notice->support_url.empty())
      notification.on_activated = [this, url = notice->support_url] { open_support(url); };
    host_.notifications.show(std::move(notification));
  }
}

// The handle stays in a member, as the task goes on after this returns; the next call replaces it.
void ClientNotifications::open_support(std::string url) {
  opening_ = async::spawn_local("support page", launcher_.launch_support(std::move(url)));
}

}  // namespace shell
