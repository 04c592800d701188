// The banners of the home screen: what stops or slows the connection, and what the user can do.

#pragma once

#include <optional>
#include <vector>

#include "connectivity/connectivity_keeper.h"
#include "home/ui_status_message_keeper.h"
#include "shell/captive_portal_keeper.h"
#include "sign_in/reauth_controller.h"
#include "sysex/sysex_logic.h"
#include "texts/localizations.h"

namespace shell {

struct Banner {
  // In the order in which they stand. The first stands above every page; the last scrolls with the
  // home screen's content, the others stay in view above it.
  enum Kind : std::uint8_t {
    package_update,
    reauth,
    certificate,
    large_hosts_file,
    system_extension,
    tunnel_mtu,
    captive_portal,
  };
  enum Variant : std::uint8_t { standard, alert, error };

  Kind kind{};
  Variant variant = standard;
  texts::Text title;
  texts::Text message;
  std::optional<texts::Text> action = std::nullopt;  // the label of its button
  bool is_action_enabled = true;
  bool operator==(const Banner&) const = default;
};

// The facts that decide which banners are shown.
struct BannerFacts {
  bool package_update_in_progress = false;
  bool reauth_required = false;
  bool is_connected = false;
  bool has_cert_error = false;
  bool waits_for_hosts_file = false;
  sysex::SysexState sysex = sysex::SysexState::unknown;
  std::size_t mdm_configurations = 0;
  std::optional<machine::TunMtuState> tunnel_mtu;
  CaptivePortalState portal;
  bool operator==(const BannerFacts&) const = default;
};

std::vector<Banner> banners(const BannerFacts& facts, const texts::QuorvaneLocalizations& texts);

class BannerKeeper {
 public:
  struct Sources {
    const ipc_manager::IpcManager& manager;
    repositories::Repositories& repositories;
    const home::TunnelConnectionLogic& tunnel;
    const home::UIStatusMessageKeeper& status;
    const connectivity::ConnectivityKeeper& connectivity;
    sign_in::ReauthController& reauth;
    sysex::SysexLogic& sysex;
    CaptivePortalKeeper& portal;
  };
  // The objects in `sources` must outlive this one.
  explicit BannerKeeper(Sources sources);

  const state::State<BannerFacts>& facts() const { return facts_; }
  // The button of a banner was pressed. False if that wants the settings screen.
  bool act(Banner::Kind kind);

 private:
  void on_update(const vayl_ipc::TransientUpdate& update);
  bool act_on_extension();

  Sources sources_;
  state::State<BannerFacts> facts_;
  std::vector<state::Following> followings_;
};

}  // namespace shell
