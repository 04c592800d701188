#include "shell/captive_portal_keeper.h"

#include "events/log.h"
#include "host/url_launcher.h"
#include "url/url.h"

namespace shell {

namespace {

std::string host_of(const std::string& address) {
  auto page = url::Url::from_text(address);
  return page ? page->host().value_or("") : "";
}

}  // namespace

CaptivePortalKeeper::CaptivePortalKeeper(const ipc_manager::IpcManager& manager,
                                         const home::TunnelConnectionLogic& tunnel,
                                         host::WebWindow& window)
    : window_(window) {
  updates_ = manager.updates().follow([this](const vayl_ipc::TransientUpdate& update) {
    const auto* portal = std::get_if<vayl_ipc::update::CaptivePortalDetected>(&update);
    if (portal) on_detected(portal->url);
  });
  tunnels_ = tunnel.state().follow_changes([this](const auto& now) { on_tunnel(now); });
}

// Without a network the page stays: the user may be writing in it when the Wi-Fi is lost for a
// moment.
void CaptivePortalKeeper::on_tunnel(const home::TunnelConnectionState& now) {
  const auto* unable = std::get_if<daemon_status::Unable>(&now);
  has_network_ = !unable || !std::holds_alternative<daemon_status::NoNetwork>(unable->reason);
  if (now.is_connected() || now.is<daemon_status::Disconnected>()) return clear();
  publish();
}

void CaptivePortalKeeper::publish() { state_.set(has_network_ ? portal_ : CaptivePortalState()); }

// The address comes from the network. The daemon tells it again every two minutes, and a portal may
// change it each time: the page in which the user is writing stays, and one that the user has
// closed does too.
void CaptivePortalKeeper::on_detected(std::string url) {
  if (!host::is_web_page(url)) return;
  const bool is_known = portal_.browser_opened && host_of(url) == host_of(portal_.portal_url);
  portal_ = {std::move(url), is_known};
  publish();
  if (!is_known) open();
}

void CaptivePortalKeeper::open() {
  if (portal_.portal_url.empty()) return;
  opening_ = async::spawn_local("captive portal", open_page());
}

async::Task<> CaptivePortalKeeper::open_page() {
  if (window_.is_open() && portal_.browser_opened) {
    window_.bring_to_front();
  } else if (!co_await window_.open(portal_.portal_url)) {
    LOG_ERROR("The captive portal's page could not be opened");
  }
  // The banner then offers to open it.
  portal_.browser_opened = true;
  publish();
}

void CaptivePortalKeeper::clear() {
  if (portal_.portal_url.empty()) return;
  opening_ = {};
  portal_ = {};
  publish();
  if (window_.is_open()) window_.close();
}

}  // namespace shell
