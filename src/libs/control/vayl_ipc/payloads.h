// The records in requests that no other library defines.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "dex_commands/interface.h"
#include "ip/network.h"
#include "record/record.h"
#include "secret/redacted.h"
#include "secret/secret.h"
#include "settings/non_zero_seconds.h"
#include "uuid/identifier.h"

namespace vayl_ipc {

// As settings::OperationMode::Kind: the proxy's port is set by a request of its own.
enum class OperationMode : std::uint8_t {
  DnsOverHttps,
  DnsOverTls,
  Vayl,
  VaylWithDnsOverHttps,
  VaylWithDnsOverTls,
  VaylProxy,
  PostureOnly,
  TunnelOnly,
};
ENUMERATION(OperationMode);

enum class OutputFormat : std::uint8_t { Text, Json };
ENUMERATION(OutputFormat);
using DevicePostureOutputFormat = OutputFormat;
using SpeedTestOutputFormat = OutputFormat;
using StatsOutputFormat = OutputFormat;

enum class LocalNetworkAccessRequest : std::uint8_t { Allow, StopCurrentAccess };
ENUMERATION(LocalNetworkAccessRequest);

enum class QlogLoggingSetting : std::uint8_t { Disabled, Enabled };
ENUMERATION(QlogLoggingSetting);

enum class DiagnosticsCollection : std::uint8_t { Standard, CaptivePortal };
ENUMERATION(DiagnosticsCollection);

// An entry of the split tunnel or of the fallback domains. Written as a pair; read also from an
// object, and an empty description as none.
template <class T>
struct WithDescription {
  T value;
  std::optional<std::string> description = std::nullopt;

  bool operator==(const WithDescription&) const = default;
  static const record::Type& record_type();
};
using IpNetWithDescription = WithDescription<ip::Network>;
using HostWithDescription = WithDescription<std::string>;
using DomainWithDescription = WithDescription<std::string>;

// ---- Signing in ----

struct SsoTokens {
  secret::Text id_token;
  secret::Text access_token;
  RECORD(SsoTokens);
};

enum class SsoTokenError : std::uint8_t {
  InvalidConfiguration,
  NoAccount,
  MultipleAccounts,
  InteractionRequired,
  TenantMismatch,
  TokenUnavailable,
  UnsupportedPlatform,
  Busy,
  TimedOut,
  AcquisitionFailed,
  NativeBridgeFailed,
};
ENUMERATION(SsoTokenError);

struct SsoTokenFailure {
  SsoTokenError error{};
};
struct SsoTokenOutcome : std::variant<SsoTokens, SsoTokenFailure> {
  using variant::variant;
  UNION(SsoTokenOutcome);
};

struct SsoTokenReport {
  uuid::Uuid id;  // of the update::RequestSsoToken
  SsoTokenOutcome result;
  RECORD(SsoTokenReport);
};

struct ReauthCompletion {
  std::optional<std::string> callback_url_host;
  RECORD(ReauthCompletion);
};

struct DeviceCode {
  secret::Redacted<std::uint32_t> code;
};
struct AccountToken {
  secret::Text token;
};
struct UninstallProtectionCredential : std::variant<DeviceCode, AccountToken> {
  using variant::variant;
  UNION(UninstallProtectionCredential);
};

// ---- The tunnel ----

struct PmtudEnabled {
  bool enabled = false;
};
struct EnabledWithSearchInterval {
  settings::NonZeroSeconds search_interval_secs;
  RECORD(EnabledWithSearchInterval);
};
struct SetPmtudEnabledPayload : std::variant<PmtudEnabled, EnabledWithSearchInterval> {
  using variant::variant;
  UNION(SetPmtudEnabledPayload);
};

// ---- Broadcasts ----

struct WhileSuspended {};  // none while the system sleeps, and the status when it wakes
struct OnDemand {
  bool suppress = false;
  RECORD(OnDemand);
};
struct SuppressBroadcastMode : std::variant<OnDemand, WhileSuspended> {
  using variant::variant;
  UNION(SuppressBroadcastMode);
};
struct BroadcastChoice {
  SuppressBroadcastMode mode;
  RECORD(BroadcastChoice);
};

// ---- Diagnostics ----

struct PacketCaptureOrder {
  std::vector<dex_commands::DexCommandInterfaceArg> interfaces;
  std::uint64_t packet_size = 0;
  std::chrono::nanoseconds time_limit{};
  std::uint64_t size_limit_mb = 0;
  RECORD(PacketCaptureOrder);
};

struct EnhancedStatsQuery {
  std::optional<std::string> metric;
  std::optional<std::vector<std::string>> group_by;
  RECORD(EnhancedStatsQuery);
};

enum class InterfaceState : std::uint8_t { Up, Down };
ENUMERATION(InterfaceState);

struct InterfaceStateChange {
  std::string interface_name;
  InterfaceState state{};
  RECORD(InterfaceStateChange);
};

using SpeedTestOrder =
    std::pair<std::vector<dex_commands::InterfaceDescriptor>, SpeedTestOutputFormat>;

struct ExtraLoggingReconnect {
  bool force = false;
  bool keep_state = false;
  RECORD(ExtraLoggingReconnect);
};

}  // namespace vayl_ipc
