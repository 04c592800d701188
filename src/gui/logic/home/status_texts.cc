/*
 * Turns the state of the connection, together with the settings and the network, into the label,
 * the line below it and the reason. The three functions at the end are the way in. Stages and
 * problems are matched to texts by overloads that std::visit picks, while the Subtitle visitor
 * handles the state as a whole and decides which text goes first when several would fit. An empty
 * Text means that there is nothing to say, and callers test for it to fall back on other words.
 * Nothing is stored here, so the result depends on the arguments alone.
 */
#include "home/status_texts.h"

#include "home/error_mapping.h"

namespace home {

using namespace daemon_status;
using repositories::CompositeAppSettings;
using texts::Text;
using vayl_ipc::OperationMode;

namespace {

// ---- While it connects ----

Text stage_text(const InitializingSettings&, const Texts& t) {
  return t.initializingConnectionSettings();
}
// Each stage has an overload of its own, and the visit in connecting_text picks it by type. A new
// stage in the variant needs one here too, or that visit does not compile.
Text stage_text(const CheckingNetwork&, const Texts& t) { return t.checkingNetworkSettings(); }
Text stage_text(const PerformingHappyEyeballs&, const Texts& t) {
  return t.performingHappyEyeballs();
}
Text stage_text(const EstablishingConnection&, const Texts& t) {
  return t.establishingConnection();
}
Text stage_text(const InitializingTunnelInterface&, const Texts& t) {
  return t.initializingTunnelInterface();
}
Text stage_text(const StartingPacketTunnel&, const Texts& t) { return t.startingSystemExtension(); }
Text stage_text(const ConnectingPacketTunnel&, const Texts& t) { return t.connectingQuorvane(); }
Text stage_text(const ConfiguringInitialFirewall&, const Texts& t) {
  return t.configuringInitialFirewallRules();
}
Text stage_text(const SettingRoutes&, const Texts& t) { return t.settingSplitTunnelRoutes(); }
Text stage_text(const ConfiguringFirewallRules&, const Texts& t) {
  return t.configuringSplitTunnelFirewallRules();
}
Text stage_text(const CheckingForRouteToDnsEndpoint&, const Texts& t) {
  return t.checkingRouteDnsEndpoint();
}
Text stage_text(const ConfiguringLocalSockets&, const Texts& t) {
  return t.configuringLocalDnsSockets();
}
Text stage_text(const ConfiguringLocalDnsProxy&, const Texts& t) {
  return t.configuringLocalDnsProxy();
}
Text stage_text(const ApplyingDnsSettings&, const Texts& t) { return t.applyingDnsSettingsOs(); }
Text stage_text(const ConfiguringForwardProxy&, const Texts& t) {
  return t.configuringSocksProxy();
}
Text stage_text(const PerformingConnectivityChecks&, const Texts& t) {
  return t.performingConnectivityChecks();
}
Text stage_text(const ValidatingDnsConfiguration&, const Texts& t) {
  return t.validatingDnsConfiguration();
}
Text stage_text(const ValidatingProxyConfiguration&, const Texts& t) {
  return t.validatingSocksProxyConfiguration();
}
Text stage_text(const EnsuringMtlsIdentity&, const Texts& t) { return t.ensuringMtlsIdentity(); }

// ---- Why it cannot ----

Text problem_text(const PacketTunnelAwaitingSystem&, const Texts& t) {
  return t.unableStatus_restartToFinishUpdate_subtitle();
}
Text problem_text(const PacketTunnelSetupRequired&, const Texts& t) {
  return t.unableStatus_setupNeedsAttention_subtitle();
}
Text problem_text(const PacketTunnelUnavailable&, const Texts& t) {
  return t.unableStatus_networkExtensionCouldNotStart_subtitle();
}
Text problem_text(const ConflictingNetwork&, const Texts& t) {
  return t.unableStatus_conflictingNetwork_subtitle();
}
// These texts are made for one line, so some problems borrow a title and others a subtitle from
// the longer error texts.
Text problem_text(const InsufficientSystemResource& lack, const Texts& t) {
  switch (lack.resource) {
    case SystemResource::FileDescriptor:
      return t.unableStatus_fileLimitReached_subtitle();
    case SystemResource::Memory:
      return t.unableStatus_insufficientMemory_title();
    case SystemResource::Disk:
      break;
  }
  // Disk arrives here by its break, and so would a value that is none of the three cases.
  return t.unableStatus_insufficientDisk_title();
}
// Reached only when is_for_want_of_login has said no, since Subtitle asks that first and would
// show the login title instead.
Text problem_text(const CaptivePortalTimedOut&, const Texts& t) {
  return t.unableStatus_connectionTimeout_title();
}
Text problem_text(const LocalPolicyFileFailedToParse&, const Texts& t) {
  return t.unableStatus_mdmFileInvalid_title();
}
Text problem_text(const HappyEyeballsFailed&, const Texts& t) {
  return t.unableStatus_destinationUnreachable_title();
}
Text problem_text(const TLSInterceptionBlockingDOH&, const Texts& t) {
  return t.unableStatus_dnsRequestsIntercepted_title();
}
Text problem_text(const ProxyAddressBound&, const Texts& t) { return t.dnsProxyFailure(); }
// The programs that hold the port are left out here; the message of ErrorMapping names them.
Text problem_text(const Port53Bound&, const Texts& t) { return t.dnsProxyFailure(); }
Text problem_text(const ConnectivityCheckFailed& failed, const Texts& t) {
  switch (failed.reason) {
    case ConnectivityCheckFailureReason::TLSInterceptionDetected:
      return t.unableStatus_tlsInterception_title();
    case ConnectivityCheckFailureReason::HostUnreachable:
      return t.unableStatus_hostUnreachable_title();
    case ConnectivityCheckFailureReason::DNSLookupFailed:
      return t.unableStatus_dnsLookupFailure_subtitle();
    case ConnectivityCheckFailureReason::WrongDate:
      return t.unableStatus_wrongDate_title();
    case ConnectivityCheckFailureReason::Unknown:
      break;
  }
  // Unknown ends up here with the general words, as would a reason without a case above.
  return t.unableStatus_connectivityCheckFailed_subtitle();
}
Text problem_text(const FailedToSetMtls&, const Texts& t) {
  return t.unableStatus_certificateMissing_title();
}
// Tells three situations apart: the registration is being switched, the device has been put out,
// or it has yet to log in. Revoked, for example, gives deviceNotOrganization, while a reason that
// is neither Invalidated nor SwitchingRegistration gives deviceNotAuthenticated.
Text problem_text(const RegistrationMissing& missing, const Texts& t) {
  using enum registration::RegistrationInvalidatedReason;
  if (std::holds_alternative<registration::SwitchingRegistration>(missing.reason))
    return t.unableStatus_configurationChange_title();
  const auto* invalidated = std::get_if<registration::Invalidated>(&missing.reason);
  // The null check has to come first, because invalidated is null for the other kinds of reason.
  // An invalidation for a cause not listed here counts as not authenticated.
  const bool is_out =
      invalidated &&
      (invalidated->reason == ApiMismatch || invalidated->reason == AccountMismatch ||
       invalidated->reason == Revoked || invalidated->reason == ManualDeletion);
  return is_out ? t.deviceNotOrganization() : t.deviceNotAuthenticated();
}
Text problem_text(const NoNetwork&, const Texts& t) { return t.unableStatus_noNetwork_title(); }

// ---- What it protects ----

bool is_dns_only(OperationMode mode) {
  // A mode such as VaylWithDnsOverTls is not among these, since it protects more than DNS and gets
  // the words for the whole Internet.
  return mode == OperationMode::DnsOverHttps || mode == OperationMode::DnsOverTls;
}

// The modes with a narrower scope are sorted out first, so what is left at the end covers the
// whole Internet. Only DNS-only modes and that remainder have different words for a guild and for
// a consumer.
Text protected_message(const CompositeAppSettings& settings, bool is_guild, const Texts& t) {
  const OperationMode mode = settings.app_settings.operation_mode;
  const auto& split = settings.split_tunnel;
  if (is_dns_only(mode))
    return is_guild ? t.homePage_protection_dnsProtected()
                    : t.homePage_protection_dnsPrivateAndFaster();
  if (mode == OperationMode::VaylProxy) return t.homePage_protection_proxiedTraffic();
  if (mode == OperationMode::PostureOnly) return t.homePage_protection_deviceInformationOnly();
  if (mode == OperationMode::TunnelOnly) return t.homePage_protection_httpAndNetworkTraffic();
  // Consumers leave here, so included hosts and addresses change the words for a guild only.
  if (!is_guild) return t.homePage_protection_internetPrivate();
  return split.include_hosts.empty() && split.include_ips.empty()
             ? t.homePage_protection_internetProtected()
             : t.homePage_protection_dnsAndIncludedRoutes();
}

// The counterpart of protected_message, but VaylProxy has no words of its own here and gets those
// for the Internet.
Text unprotected_message(OperationMode mode, bool is_guild, const Texts& t) {
  if (is_dns_only(mode))
    return is_guild ? t.homePage_protection_dnsNotProtected()
                    : t.homePage_protection_dnsNotPrivate();
  if (mode == OperationMode::PostureOnly) return t.homePage_protection_noDeviceInformation();
  if (mode == OperationMode::TunnelOnly) return t.homePage_protection_webTrafficNotProtected();
  return is_guild ? t.homePage_protection_internetNotProtected()
                  : t.homePage_protection_internetNotPrivate();
}

// Gives the earlier of the two ends, or an empty text when neither is known.
Text resumes_at(const std::optional<repositories::DerivedClientAppSettings>& derived,
                const Texts& t) {
  if (!derived) return {};
  // The names refer to the fields inside derived; nothing is copied.
  const auto& [override_end, pause_end] = std::tie(derived->override_end, derived->pause_end);
  // Must come before the minimum below, which would otherwise take the largest possible time for a
  // real end.
  if (!override_end && !pause_end) return {};
  // A missing end counts as the latest time there is, so it loses against a known one. With an
  // override until 14:00 and no pause, the result is 14:00; with a pause until 13:00 as well, it
  // is 13:00.
  constexpr auto never = timing::WallTime::max();
  return t.connectionResumesAt(std::min(override_end.value_or(never), pause_end.value_or(never)));
}

// ---- Why it is not connected, when the user has not disconnected ----

bool is_paused(const Disconnected& disconnected) {
  // Narrower than TunnelConnectionState::is_paused, which also counts the reasons that lie in the
  // network. Those have texts of their own, whereas these two show when the connection resumes.
  return std::holds_alternative<Paused>(disconnected.reason) ||
         std::holds_alternative<DisabledByOverride>(disconnected.reason);
}

// Returns an empty text for Manual and for whatever else has no words here. Subtitle then falls
// back on the unprotected message, while status_reason passes the empty text on.
Text disconnected_text(const Disconnected& disconnected, const UIStatusMessageState& status,
                       const Texts& t) {
  const auto& reason = disconnected.reason;
  if (std::holds_alternative<EmergencyDisconnect>(reason))
    return t.homePage_status_adminDirectedDisconnect();
  // Returns in any case, so a pause whose end is unknown yields an empty text.
  if (is_paused(disconnected))
    return status.setting_data ? resumes_at(status.setting_data->derived, t) : Text();
  if (std::holds_alternative<DisabledForEthernet>(reason)) return t.disabledEthernetNetworks();
  if (std::holds_alternative<DisabledForWiFi>(reason)) return t.disabledWiFiNetworks();
  const auto* wifi = status.iface_kind ? std::get_if<machine::WiFi>(&*status.iface_kind) : nullptr;
  // Needs a Wi-Fi with a name, because the text quotes it. On a wired network, or without the
  // name, the same reason falls through to the empty text.
  if (std::holds_alternative<DisabledForNetwork>(reason) && wifi && !wifi->ssid.empty())
    return t.disabledOnTrustedNetwork(wifi->ssid);
  return {};
}

// ---- By the state ----

Text connecting_text(const Connecting& connecting, const UIStatusMessageState& status,
                     const Texts& t) {
  // A login page alone is not enough: as long as the edge answers, the stage is shown. Both
  // callers share this rule.
  if (status.is_edge_silent && status.has_met_login_page) return t.unableError_networkLogin_title();
  return std::visit([&t](const auto& stage) { return stage_text(stage, t); }, connecting.stage);
}

// Has one operator for each alternative of the state. It holds references only, so it must not
// outlive the call that made it.
struct Subtitle {
  const UIStatusMessageState& status;
  const Texts& t;

  Text operator()(const TunnelConnectionStateLoading&) const { return {}; }
  Text operator()(const Connecting& connecting) const {
    // Kept out of connecting_text, because status_reason uses that too and shall go on naming the
    // stage. Once a login page has been met, connecting_text has the better explanation.
    if (status.is_edge_silent && !status.has_met_login_page)
      return t.connectingTakingLongerThanUsual();
    return connecting_text(connecting, status, t);
  }
  Text operator()(const Unable& unable) const {
    // Comes before the problem's own text, since the user can do something about a login.
    if (is_for_want_of_login(unable.reason, status)) return t.unableError_networkLogin_title();
    return std::visit([this](const auto& reason) { return problem_text(reason, t); },
                      unable.reason);
  }

  Text operator()(const Connected& connected) const {
    // What is protected depends on the mode, which only the settings tell.
    if (!status.setting_data) return {};
    const CompositeAppSettings& settings = *status.setting_data;
    if (settings.is_gatefold() && settings.is_lan_access_active()) {
      const auto& allowed = settings.app_settings.lan_allow_minutes;
      if (std::holds_alternative<api_wire::AllowedUntilReconnect>(allowed))
        return t.homePage_status_lanAccessUntilReconnect();
      // Without a known end there is no time to show, so control passes on to the network's health
      // and the usual words.
      if (std::holds_alternative<api_wire::AllowedForMinutes>(allowed) &&
          settings.derived->lan_allow_end)
        return t.homePage_status_lanAccessExpires(*settings.derived->lan_allow_end);
    }
    // An unstable network goes before the words on protection, but after local access.
    if (std::holds_alternative<NetworkDegraded>(connected.network_health))
      return t.homePage_networkUnstable_message();
    return protected_message(settings, status.is_guild, t);
  }

  Text operator()(const Disconnected& disconnected) const {
    if (!status.setting_data) return {};
    Text reason = disconnected_text(disconnected, status, t);
    // The second condition keeps a pause without a known end empty. Without it, such a pause would
    // be shown as an unprotected device.
    if (!reason.empty() || is_paused(disconnected)) return reason;
    return unprotected_message(status.setting_data->app_settings.operation_mode, status.is_guild,
                               t);
  }
};

}  // namespace

// The order decides: a daemon problem hides the last status, so a state that is still Connected
// gets the title of the problem.
Text status_label(const TunnelConnectionState& state, const ServiceProblem& problem,
                  const Texts& t) {
  if (problem) return ErrorMapping::from_connection_problem(*problem, t).title;
  if (state.is_connected()) return t.homePage_status_connected();
  if (state.is<Unable>()) return t.unableConnect();
  // Has to come before the test for Disconnected, because a paused state is a Disconnected one.
  // The network reasons count too, so DisabledForWiFi also reads as paused.
  if (state.is_paused()) return t.homePage_status_paused();
  // Only Disconnected, Connecting and Loading are left, and the last two share a label.
  return state.is<Disconnected>() ? t.homePage_status_disconnected()
                                  : t.homePage_status_connecting();
}

Text status_subtitle(const TunnelConnectionState& state, const UIStatusMessageState& status,
                     const Texts& t) {
  return std::visit(Subtitle{status, t}, state);
}

Text status_reason(const TunnelConnectionState& state, const UIStatusMessageState& status,
                   const Texts& t) {
  if (status.daemon_connection_problem) return {};
  // Goes past Subtitle on purpose: its fallback would describe the missing protection, while a
  // manual disconnect shall give no reason at all.
  if (const auto* disconnected = std::get_if<Disconnected>(&state))
    return disconnected_text(*disconnected, status, t);
  if (const auto* connecting = std::get_if<Connecting>(&state))
    return connecting_text(*connecting, status, t);
  // Unable and Loading are left besides Connected. Unable gets the words of the subtitle, and
  // Loading an empty text.
  return state.is_connected() ? Text() : status_subtitle(state, status, t);
}

}  // namespace home
