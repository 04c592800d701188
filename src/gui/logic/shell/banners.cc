/*
 * Gathers what several keepers know into one BannerFacts, turns those facts into the list of
 * banners, and leads a pressed button back to the keeper that can help. BannerKeeper follows its
 * sources and writes what they tell into facts_; banners() keeps no state and builds the list from
 * the facts and texts it is given. act() takes the opposite way, from the kind of a banner to a
 * call on a source. The states of the system extension are told apart twice, once for the text and
 * once for the deed, so the label in extension_banner() and the step in act_on_extension() must be
 * changed together.
 */
#include "shell/banners.h"

namespace shell {

using machine::TunMtuState;
using sysex::SysexState;
using Texts = texts::QuorvaneLocalizations;
namespace update = vayl_ipc::update;

namespace {

// Gives at most one banner, and nothing for states that need no word to the user. `configurations`
// matters only where a policy blocks the extension.
std::optional<Banner> extension_banner(SysexState state, std::size_t configurations,
                                       const Texts& t) {
  // Without an action the banner has no button. That fits the states for which act_on_extension()
  // has no step.
  const auto banner = [](texts::Text title, texts::Text message,
                         std::optional<texts::Text> action = {}) {
    return Banner{Banner::system_extension, Banner::alert, std::move(title), std::move(message),
                  std::move(action)};
  };
  switch (state) {
    case SysexState::vpn_setup_failed:
      return banner(t.vpnConfigurationFailed(), t.vaylCouldNotSetUpVpn());
    case SysexState::vpn_config_disabled:
      return banner(t.vpnConfigurationTurnedOff(), t.vaylVpnConfigurationTurnedOffEnable(),
                    t.openVpnSettingsAction());
    case SysexState::vpn_denied:
      return banner(t.vpnConfigurationDeclined(), t.vaylNeedsVpnConfigurationSecureTraffic(),
                    t.retryVpnConfigurationAction());
    case SysexState::awaiting_vpn_approval:
      return banner(t.vpnConfigurationRequired(), t.allowVaylAddVpnConfigurationFinish());
    case SysexState::blocked_by_system_policy:
      // Changing the configuration helps only if there is another one: 1 gives no button, 2 gives
      // one. act_on_extension() answers false in this state, which sends the user to the settings
      // screen.
      return banner(t.networkExtensionBlocked(),
                    t.organizationsDeviceManagementSettingsPreventVayl(),
                    configurations > 1 ? std::optional(t.changeConfiguration()) : std::nullopt);
    case SysexState::install_failed:
      return banner(t.networkExtensionCouldNotInstalled(), t.vaylCouldNotInstallNetworkExtension());
    case SysexState::disabled:
      return banner(t.networkExtensionTurnedOff(), t.vaylNetworkExtensionTurnedOffEnable(),
                    t.openSystemSettings());
    case SysexState::awaiting_user_approval:
      return banner(t.approvalRequired(), t.approveVaylNetworkExtensionSystemSettings(),
                    t.openExtensionSettingsAction());
    case SysexState::not_installed:
      return banner(t.networkExtensionRequired(), t.vaylNeedsInstallNetworkExtensionSecure(),
                    t.install());
    // Named one by one instead of by a default, so that a compiler that checks switches over enums
    // can point here when a state is added.
    case SysexState::unknown:
    case SysexState::installing:
    case SysexState::installed:
    case SysexState::needs_replacement:
    case SysexState::will_complete_after_reboot:
      break;
  }
  return std::nullopt;
}

}  // namespace

// The order of the steps is the order on the screen and follows Banner::Kind. A new banner belongs
// at the place that its kind has there.
std::vector<Banner> banners(const BannerFacts& facts, const Texts& t) {
  std::vector<Banner> shown;
  if (facts.package_update_in_progress)
    shown.push_back({Banner::package_update, Banner::standard, t.updateProgress(),
                     t.someSettingsTemporarilyUnavailableUpdatesMay()});
  // The banner stays while the tunnel is down, but its button is enabled only when
  // facts.is_connected is true.
  if (facts.reauth_required)
    shown.push_back({Banner::reauth, Banner::error, t.sessionExpiredClickSignBack(),
                     t.quorvaneSessionTimedOutSignContinue(), t.reAuthenticate(),
                     facts.is_connected});
  if (facts.has_cert_error)
    shown.push_back({Banner::certificate, Banner::alert, t.certificateErrorDetected(),
                     t.devicesConnectionMayLimitedBecauseMissing()});
  if (facts.waits_for_hosts_file)
    shown.push_back({Banner::large_hosts_file, Banner::standard,
                     t.connectingTakingLongerThanUsual(),
                     t.waitingWindowsFinishProcessingHostsFile()});
  if (auto banner = extension_banner(facts.sysex, facts.mdm_configurations, t))
    shown.push_back(*std::move(banner));
  // An empty tunnel_mtu equals neither value, and one value cannot equal both, so there is at most
  // one banner of this kind.
  if (facts.tunnel_mtu == TunMtuState::BelowMinimum)
    shown.push_back({Banner::tunnel_mtu, Banner::error, t.networkLimitationsDetected(),
                     t.networkSevereLimitationsMayExperienceConnectivity()});
  if (facts.tunnel_mtu == TunMtuState::Degraded)
    shown.push_back({Banner::tunnel_mtu, Banner::alert, t.networkLimitationsDetected(),
                     t.networkExperiencingChallengesReachingIpv6Only()});
  // The portal's keeper opens a newly found page by itself. Until that attempt has ended
  // browser_opened is false and the banner has no button; afterwards the button offers the page
  // again.
  if (!facts.portal.portal_url.empty())
    shown.push_back(
        {Banner::captive_portal, Banner::alert, t.awaitingWifiAuthorization(),
         t.openBrowserCompleteProcess(),
         facts.portal.browser_opened ? std::optional(t.openLoginPage()) : std::nullopt});
  return shown;
}

BannerKeeper::BannerKeeper(Sources sources) : sources_(sources) {
  // The followers hold copies of `set`, which outlive this constructor. The changes passed to it
  // refer to the told value, so they must run before change() returns.
  const auto set = [this](auto change) { facts_.change(change); };
  // followings_ is the last member and thus the first to be destroyed, before the facts_ to which
  // the followers write.
  const auto follow = [this](state::Following following) {
    followings_.push_back(std::move(following));
  };
  follow(sources.manager.updates().follow([this](const auto& told) { on_update(told); }));
  follow(sources.tunnel.state().follow([set](const home::TunnelConnectionState& tunnel) {
    set([&](BannerFacts& facts) {
      facts.is_connected = tunnel.is_connected();
      // The wait for the hosts file belongs to an attempt to connect. Any state other than
      // Connecting ends it, even if no update with in_progress false has arrived.
      if (!tunnel.is<daemon_status::Connecting>()) facts.waits_for_hosts_file = false;
    });
  }));
  follow(sources.status.state().follow([set](const home::UIStatusMessageState& status) {
    set([&](BannerFacts& facts) { facts.tunnel_mtu = status.tunnel_mtu_state; });
  }));
  follow(sources.connectivity.state().follow([set](const connectivity::ConnectivityState& state) {
    set([&](BannerFacts& facts) { facts.has_cert_error = state.has_connectivity_cert_error(); });
  }));
  follow(sources.reauth.state().follow([set](const sign_in::ReauthState& state) {
    set([&](BannerFacts& facts) { facts.reauth_required = state.reauth_required; });
  }));
  follow(sources.sysex.state().follow(
      [set](SysexState state) { set([&](BannerFacts& facts) { facts.sysex = state; }); }));
  follow(sources.repositories.mdm_configurations.latest().follow([set](const auto& managed) {
    set([&](BannerFacts& facts) {
      // Without an active configuration the count is 0, however many are available, and
      // extension_banner() then offers no change.
      facts.mdm_configurations = managed && managed->active ? managed->available.size() : 0;
    });
  }));
  follow(sources.portal.state().follow([set](const CaptivePortalState& portal) {
    set([&](BannerFacts& facts) { facts.portal = portal; });
  }));
}

// An update holds one alternative, so at most one of the two tests matches; other updates leave
// the facts as they are.
void BannerKeeper::on_update(const vayl_ipc::TransientUpdate& told) {
  facts_.change([&](BannerFacts& facts) {
    if (const auto* package = std::get_if<update::PackageUpdateStateChanged>(&told))
      facts.package_update_in_progress = package->in_progress;
    if (const auto* hosts_file = std::get_if<update::LargeHostsFileCanaryCheck>(&told))
      facts.waits_for_hosts_file = hosts_file->in_progress;
  });
}

// Only the extension's banner can make this false. Kinds without a button, such as certificate,
// fall through to true and do nothing.
bool BannerKeeper::act(Banner::Kind kind) {
  if (kind == Banner::system_extension) return act_on_extension();
  if (kind == Banner::reauth) sources_.reauth.start_reauth();
  if (kind == Banner::captive_portal) sources_.portal.open();
  return true;
}

// Goes by the state at the time of the press, not the one for which the button was drawn. If the
// extension has been installed in between, the press does nothing and returns true.
bool BannerKeeper::act_on_extension() {
  switch (facts_->sysex) {
    case SysexState::vpn_config_disabled:
      sources_.sysex.open_vpn_settings();
      return true;
    case SysexState::vpn_denied:
      sources_.sysex.retry_vpn_config();
      return true;
    case SysexState::disabled:
    case SysexState::awaiting_user_approval:
      sources_.sysex.open_system_settings();
      return true;
    case SysexState::not_installed:
      sources_.sysex.install();
      return true;
    // False only for blocked_by_system_policy, whose button offers another configuration. The
    // other states that arrive here have no button.
    default:
      return facts_->sysex != SysexState::blocked_by_system_policy;
  }
}

}  // namespace shell
