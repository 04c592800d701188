/*
 * Gives the events of TransientUpdate two forms: a tagged one for the wire and an English sentence
 * for people. The record descriptions name the keys of events that carry values, and the union
 * description at the end gives each event its tag. For the sentence, to_text visits the event that
 * is held and overload resolution picks the words function for its type. A new event therefore
 * needs a place in the header's variant, a tag in the union and an overload of words.
 */
#include "vayl_ipc/transient_update.h"

#include "record/describe.h"

namespace vayl_ipc {

DESCRIBE_RECORD(Entra) {
  record.field("client_id", client_id);
  record.field("tenant_id", tenant_id);
  record.field("scopes", scopes);
}

// A union of one for now, so the provider is still written under its tag, "entra", and a second
// kind can be added without changing the form of the first.
DESCRIBE_UNION(SsoProvider) { choice.variant<Entra>("entra"); }

namespace update {

DESCRIBE_RECORD(RequestSsoToken) {
  record.field("provider", provider);
  record.field("id", id);
}

DESCRIBE_RECORD(VirtualNetworkChanged) { record.field("vnet_id", vnet_id); }

DESCRIBE_RECORD(CaptivePortalDetected) { record.field("url", url); }

DESCRIBE_RECORD(ClientNotification) {
  record.field("title", title);
  record.field("msg", msg);
  record.field("support_url", support_url).secret();  // it may hold a password
}

DESCRIBE_RECORD(SessionChange) {
  record.field("session_id", session_id);
  record.field("multi_user_enabled", multi_user_enabled);
}

DESCRIBE_RECORD(EnrollGuildRequested) { record.field("auth_url", auth_url); }

DESCRIBE_RECORD(PackageUpdateStateChanged) { record.field("in_progress", in_progress); }

DESCRIBE_RECORD(LargeHostsFileCanaryCheck) { record.field("in_progress", in_progress); }

DESCRIBE_RECORD(GuildReauthComplete) { record.field("callback_url_host", callback_url_host); }

DESCRIBE_RECORD(TunnelMtuChanged) { record.field("state", state); }

namespace {

// One overload for each event type. Where the parameter has no name, the sentence is fixed, even
// if the event carries values: the provider and id of a token request do not appear in it, nor
// does the callback host of a completed re-authentication.
std::string words(const RequestSsoToken&) { return "Single sign-on token requested"; }
std::string words(const IpcError&) { return "Lost the connection to the daemon"; }
std::string words(const RegistrationInProgress&) { return "Registration in progress"; }
std::string words(const ConfigurationUpdated&) { return "Configuration updated"; }
std::string words(const RotatingKey&) { return "Rotating keys"; }
std::string words(const ConnectionAttemptTimedOut&) { return "Connection attempt timed out"; }
std::string words(const GuildReauth&) { return "Re-authentication required"; }
std::string words(const SettingsUpdated&) { return "Settings updated"; }
std::string words(const VirtualNetworkChanged& event) {
  return "Virtual network changed to " + event.vnet_id;
}
std::string words(const SelectedVirtualNetworkRemoved&) {
  return "The selected virtual network was removed";
}
std::string words(const CaptivePortalDetected& event) {
  // An empty url drops the " at " too, which leaves just "Captive portal detected". The second
  // branch is a std::string, so the literal "" is converted to one and the outer + joins strings,
  // not pointers.
  return "Captive portal detected" + (event.url.empty() ? "" : " at " + event.url);
}
std::string words(const ClientNotification& event) {
  return event.title + ": " + event.msg + " (" + event.support_url + ")";
}
std::string words(const LocalPolicyConfigurationsUpdated&) {
  return "Managed configurations updated";
}
// Tells the session number only; multi_user_enabled is left out of the sentence.
std::string words(const SessionChange& event) {
  return "User session changed to " + std::to_string(event.session_id);
}
std::string words(const EnrollGuildRequested& event) {
  return "Enrollment requested at " + event.auth_url;
}
std::string words(const GuildEnrollReminder&) { return "Enrollment is still required"; }
std::string words(const PackageUpdateStateChanged& event) {
  return event.in_progress ? "Package update started" : "Package update finished";
}
std::string words(const UninstallProtectionStatusChanged&) {
  return "Uninstall protection changed";
}
std::string words(const LargeHostsFileCanaryCheck& event) {
  return event.in_progress ? "Checking a large hosts file" : "Finished checking a large hosts file";
}
std::string words(const GuildReauthComplete&) { return "Re-authentication complete"; }
std::string words(const TunnelMtuChanged& event) {
  return "Tunnel MTU is now " + to_debug(event.state);
}

}  // namespace
}  // namespace update

// The tags are what both ends of the connection must agree on, so renaming a struct is harmless
// but changing its tag is not. An event without values is written as the bare tag, such as
// "rotating_key"; one with values as an object, such as {"package_update_state_changed":
// {"in_progress": true}}.
DESCRIBE_UNION(TransientUpdate) {
  using namespace update;
  choice.variant<RequestSsoToken>("request_sso_token");
  choice.variant<IpcError>("ipc_error");
  choice.variant<RegistrationInProgress>("registration_in_progress");
  choice.variant<ConfigurationUpdated>("configuration_updated");
  choice.variant<RotatingKey>("rotating_key");
  choice.variant<ConnectionAttemptTimedOut>("connection_attempt_timed_out");
  choice.variant<GuildReauth>("guild_reauth");
  choice.variant<SettingsUpdated>("settings_updated");
  choice.variant<VirtualNetworkChanged>("virtual_network_changed");
  choice.variant<SelectedVirtualNetworkRemoved>("selected_virtual_network_removed");
  choice.variant<CaptivePortalDetected>("captive_portal_detected");
  choice.variant<ClientNotification>("client_notification");
  choice.variant<LocalPolicyConfigurationsUpdated>("local_policy_configurations_updated");
  choice.variant<SessionChange>("session_change");
  choice.variant<EnrollGuildRequested>("enroll_guild_requested");
  choice.variant<GuildEnrollReminder>("guild_enroll_reminder");
  choice.variant<PackageUpdateStateChanged>("package_update_state_changed");
  choice.variant<UninstallProtectionStatusChanged>("uninstall_protection_status_changed");
  choice.variant<LargeHostsFileCanaryCheck>("large_hosts_file_canary_check");
  choice.variant<GuildReauthComplete>("guild_reauth_complete");
  choice.variant<TunnelMtuChanged>("tunnel_mtu_changed");
}

std::string TransientUpdate::to_text() const {
  // The qualified name is looked up where this lambda is defined, so an overload of words must
  // stand above this point to be found. An event type without one stops the build, as no event
  // converts to another. Every overload returns std::string, which std::visit needs, since all
  // branches must have one type.
  return std::visit([](const auto& event) { return update::words(event); }, *this);
}

}  // namespace vayl_ipc
