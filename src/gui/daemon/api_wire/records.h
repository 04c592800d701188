// Records that only the app and its library know.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "record/record.h"
#include "settings/byte_texts.h"
#include "settings/compliance_environment.h"
#include "settings/dns.h"
#include "settings/tunnel.h"
#include "vayl_ipc/payloads.h"

namespace settings {
struct GlobalConfiguration;
}

namespace api_wire {

// A text that stays in the library.
struct SharedText {
  std::string text;

  bool operator==(const SharedText&) const = default;
  const std::string& to_form() const { return text; }
  static SharedText from_form(std::string text) { return {std::move(text)}; }
};

struct PlatformPaths {
  std::string mdm_path;
  std::string crash_reports_path;
};

// ---- Settings ----

struct NotAllowed {};
struct AllowedUntilReconnect {};
struct AllowedForMinutes {
  std::uint64_t minutes = 0;
};
struct IpcLanAllowMinutes : std::variant<NotAllowed, AllowedUntilReconnect, AllowedForMinutes> {
  using variant::variant;
  UNION(IpcLanAllowMinutes);
};

// The settings in force at one moment, as far as the screens show them.
struct AppSettings {
  static AppSettings of(const settings::GlobalConfiguration& configuration);

  bool always_on = false;
  std::optional<std::uint64_t> auto_connect;
  IpcLanAllowMinutes lan_allow_minutes;
  std::vector<settings::TrustedSSID> disable_for_networks;
  settings::VaylTunnelProtocol vayl_tunnel_protocol{};
  settings::ComplianceEnvironment compliance_environment{};
  settings::Families families{};
  std::uint16_t proxy_port = 0;  // of the operation mode VaylProxy, if it has one
  bool disable_for_wifi = false;
  bool disable_for_ethernet = false;
  bool show_onboarding_screen = false;
  bool daemon_guild_auth = false;  // a service token is configured
  bool allow_updates = false;
  bool organization_locked = false;
  bool switch_locked = false;
  bool no_auth_no_internet = false;
  bool uses_network_extension = false;  // for the tunnel; the daemon may stand in for it
  bool gives_time_for_portals = false;  // in which the firewall is open for their login
  vayl_ipc::OperationMode operation_mode{};
  std::optional<std::string> gateway_id;
  std::optional<std::string> profile_id;
  RECORD(AppSettings);

  std::string dns_mode_display_name() const;
  std::string vayl_tunnel_protocol_display_name() const;
  bool use_web_view2() const { return false; }  // a setting of another platform
};

// ---- The load of the computer ----

struct ProcessLoadFfi {
  std::string name;
  float pct = 0;  // 1 is all
};
struct BatteryFfi {
  float battery_pct = 0;
  std::optional<std::uint32_t> battery_cycles;
  bool battery_charging = false;
};
struct WifiSignalFfi {
  std::int32_t strength_dbm = 0;
  std::uint32_t age_secs = 0;
};

struct SystemLoadFfi {
  float cpu_pct = 0;
  std::vector<ProcessLoadFfi> cpu_pct_by_app;
  float ram_used_pct = 0;
  std::vector<ProcessLoadFfi> ram_used_pct_by_app;
  std::int64_t ram_total_kb = 0;
  std::uint32_t num_cpus = 0;
  float disk_used_pct = 0;
  std::optional<BatteryFfi> battery;
  std::optional<WifiSignalFfi> wifi_signal;

  // From what the daemon answers to request::GetSystemLoad. Numbers that are too large become the
  // largest.
  static std::expected<SystemLoadFfi, record::ReadError> from_json(std::string_view json);
};

}  // namespace api_wire
