// Events that the daemon sends to all connected clients. Clients that connect later do not get
// them, but for GuildReauth while that is due.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "machine/network_interface.h"
#include "record/record.h"

namespace vayl_ipc {

struct Entra {
  std::string client_id;
  std::string tenant_id;
  std::vector<std::string> scopes;
  RECORD(Entra);
};
struct SsoProvider : std::variant<Entra> {
  using variant::variant;
  UNION(SsoProvider);
};

namespace update {

// The GUI shall get tokens without asking the user, and send them as request::ReportSsoToken.
struct RequestSsoToken {
  SsoProvider provider;
  std::string id;
  RECORD(RequestSsoToken);
};
struct IpcError {};  // made by the client itself: it has lost the daemon
struct RegistrationInProgress {};
struct ConfigurationUpdated {};  // of the registration
struct RotatingKey {};
struct ConnectionAttemptTimedOut {};
struct GuildReauth {};  // the user shall sign in again in the browser
struct SettingsUpdated {};
struct VirtualNetworkChanged {
  std::string vnet_id;
  RECORD(VirtualNetworkChanged);
};
struct SelectedVirtualNetworkRemoved {};
struct CaptivePortalDetected {
  std::string url;  // empty when the system does not tell it
  RECORD(CaptivePortalDetected);
};
// From a rule of the organisation's gateway.
struct ClientNotification {
  std::string title;
  std::string msg;
  std::string support_url;
  RECORD(ClientNotification);
};
struct LocalPolicyConfigurationsUpdated {};
struct SessionChange {
  std::uint32_t session_id = 0;
  bool multi_user_enabled = false;
  RECORD(SessionChange);
};
struct EnrollGuildRequested {
  std::string auth_url;
  RECORD(EnrollGuildRequested);
};
struct GuildEnrollReminder {};
struct PackageUpdateStateChanged {
  bool in_progress = false;
  RECORD(PackageUpdateStateChanged);
};
struct UninstallProtectionStatusChanged {};
struct LargeHostsFileCanaryCheck {
  bool in_progress = false;
  RECORD(LargeHostsFileCanaryCheck);
};
struct GuildReauthComplete {
  std::optional<std::string> callback_url_host;
  RECORD(GuildReauthComplete);
};
struct TunnelMtuChanged {
  machine::TunMtuState state{};
  RECORD(TunnelMtuChanged);
};

}  // namespace update

struct TransientUpdate
    : std::variant<update::RequestSsoToken, update::IpcError, update::RegistrationInProgress,
                   update::ConfigurationUpdated, update::RotatingKey,
                   update::ConnectionAttemptTimedOut, update::GuildReauth, update::SettingsUpdated,
                   update::VirtualNetworkChanged, update::SelectedVirtualNetworkRemoved,
                   update::CaptivePortalDetected, update::ClientNotification,
                   update::LocalPolicyConfigurationsUpdated, update::SessionChange,
                   update::EnrollGuildRequested, update::GuildEnrollReminder,
                   update::PackageUpdateStateChanged, update::UninstallProtectionStatusChanged,
                   update::LargeHostsFileCanaryCheck, update::GuildReauthComplete,
                   update::TunnelMtuChanged> {
  using variant::variant;
  UNION(TransientUpdate);

  std::string to_text() const;
};

}  // namespace vayl_ipc
